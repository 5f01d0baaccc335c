#pragma once

#include <cstring>
#include <span>
#include <vector>

#include "mmd/cap_table_file.h"

namespace mmd {

/// A table file with these records, which `index` assigns to classes.
inline std::vector<std::byte> TableFile(std::vector<CapTableEntry> index,
                                        std::vector<CapabilityRecord> records) {
    const CapTableHeader header{.entryCount = static_cast<uint32_t>(index.size()),
                                .recordCount = static_cast<uint32_t>(records.size())};
    const auto entryBytes = std::as_writable_bytes(std::span(index));
    const auto recordBytes = std::as_writable_bytes(std::span(records));
    CapTableKey key;
    key.Apply(entryBytes);
    key.Apply(recordBytes);
    std::vector<std::byte> file(sizeof header);
    std::memcpy(file.data(), &header, sizeof header);
    file.insert(file.end(), entryBytes.begin(), entryBytes.end());
    file.insert(file.end(), recordBytes.begin(), recordBytes.end());
    return file;
}

/// A use case that deinterlaces whatever is decoded, also where kernels compose.
inline CapabilityRecord PlainRecord() {
    CapabilityRecord record;
    record.mode.tableKind = 0;
    record.mode.engineClockMHz = 400;
    record.mode.displayFlags = 15;
    record.features.decode = record.features.decodeSecond = 0x3FFFFFFF;
    record.features.decodeType = 3;
    record.features.deinterlace = 8;
    record.features.pulldown = record.features.scaling = 1;
    record.features.maxResWidth = record.features.maxResHeight = 8192;
    return record;
}

/// A model for class 56: interlaced films are scaled and deinterlaced by one shader and one kernel.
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
