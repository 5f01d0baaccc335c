#pragma once

#include "simulator/host/use_case_table.h"

namespace mmd {

/// A model for class 56, in which one shader and one kernel scale and deinterlace interlaced videos.
inline constexpr char kModelText[] = R"(<Model>
<Shaders>
<Shader linkId="1"><ShaderMetrics nAluOps="20" nTexOps="4" numVGprs="8"/>
<Rectangle dstWidth="1" dstHeight="1" destSpecMethod="2"/>
<Plane typeValue="1" width="1920" height="1080" bytesPerPixel="1.5" count="1" sizeSpecMethod="1"/></Shader>
<Shader linkId="2"><ShaderMetrics nAluOps="90" nTexOps="9" numVGprs="24"/>
<Kernel xDim="240" yDim="135" zDim="1" workGroupSizeX="8" workGroupSizeY="8" workGroupSizeZ="1"/>
<Efficiency><Hardware capClass="56" alu="0.8" memory="1.2"/></Efficiency></Shader>
</Shaders>
<Surfaces><Surface linkId="1" size="3110400"/></Surfaces>
<CapClass idValue="56">
<SupportedFeatures decode="1073741823" decodeSecond="1073741823" decodeType="3" decodeTile="0"
 deinterlace="79" pulldown="1" detailEnhance="7" dynamicContrast="3" colorVibrance="1" fleshtoneEnhance="1"
 blueStretch="1" staticGamma="1" mosquitoNR="1" deblock="1" cameraShake="0" scaling="1" yuy2ToNV12="1"
 trueWhite="1" smrhd="0" demoMode="3" superRes="0" maxResHeight="8192" maxResWidth="8192" maxResBpp="32"
 maxFps="60" interGfx="0" subTitle="0" mcom="0" dynamicRange="1" comprArtifRemov="0" frameRateConv="0"/>
<Pipeline idValue="1"><Decode size="3110400"/>
<CMFeature idValue="1" priority="1"><FeatureValue idValue="1" priority="2"><Shader linkId="1"/></FeatureValue>
<FeatureValue idValue="8" priority="1"><Shader linkId="2"/><Surface linkId="1"/></FeatureValue></CMFeature>
<CMFeature idValue="9" priority="2"><FeatureValue idValue="1" priority="1"><Shader linkId="1"/></FeatureValue>
</CMFeature></Pipeline>
</CapClass></Model>)";

}  // namespace mmd
