import { crc32 } from "node:zlib";

const signatureLength = 8;

function* readChunks(png: Buffer) {
  for (let at = signatureLength; at + 12 <= png.length;) {
    const end = at + 12 + png.readUInt32BE(at);
    const type = png.toString("latin1", at + 4, at + 8);
    yield { type, data: png.subarray(at + 8, end - 4), whole: png.subarray(at, end) };
    at = end;
  }
}

function writeChunk(type: string, data: Buffer): Buffer {
  const content = Buffer.concat([Buffer.from(type), data]);
  const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(data.length);
  sum.writeUInt32BE(crc32(content));
  return Buffer.concat([length, content, sum]);
}

/**
 * An animated PNG as one picture, which is the last that fills all of it. `sharp` reads only the one for programs that
 * show no animations, and that may be another. Undefined for all other PNGs.
 */
export function readStill(png: Buffer): Buffer | undefined {
  const chunks = [...readChunks(png)];
  if (!chunks.some(({ type }) => type === "acTL")) return undefined;
  const size = chunks[0]!.data.subarray(0, 8);
  const frames: Buffer[][] = [];
  for (const { type, data } of chunks) {
    // What changes only parts of the picture, such as a blinking light, says less. It may be drawn over all of it.
    if (type === "fcTL") {
      const isWhole = data.subarray(4, 12).equals(size) && (frames.length === 0 || data[25] === 0);
      frames.push(isWhole ? [Buffer.alloc(0)] : []);
    }
    const frame = frames.at(-1);
    if (frame?.[0] && type === "IDAT") frame.push(data);
    if (frame?.[0] && type === "fdAT") frame.push(data.subarray(4));
  }
  const shown = frames.findLast((frame) => frame.length > 1);
  const begin = chunks.slice(
    0,
    chunks.findIndex(({ type }) => type === "IDAT"),
  );
  return (
    shown &&
    Buffer.concat([
      png.subarray(0, signatureLength),
      ...begin.flatMap(({ type, whole }) => (/^(?:acTL|fcTL)$/.test(type) ? [] : whole)),
      writeChunk("IDAT", Buffer.concat(shown)),
      writeChunk("IEND", Buffer.alloc(0)),
    ])
  );
}
