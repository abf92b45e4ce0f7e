import { crc32 } from "node:zlib";

interface Frame {
  width: number;
  height: number;
  left: number;
  top: number;
  seconds: number;
  /** What the next one is drawn over: this one, a hole in its place, or what was there before. */
  leaves: "itself" | "hole" | "nothing";
  /** Whether nothing of those before shines through. */
  replaces: boolean;
  data: Buffer[];
}

const signatureLength = 8;
/** `sharp` reads no larger picture. */
const mostPixels = 0x3fff ** 2;

function* readChunks(png: Buffer) {
  for (let at = signatureLength; at + 12 <= png.length;) {
    const end = at + 8 + png.readUInt32BE(at);
    yield { type: png.toString("latin1", at + 4, at + 8), data: png.subarray(at + 8, end) };
    at = end + 4;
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
 * The layers of what an animated PNG shows for the longest time, or at its end. `sharp` reads only the picture for
 * programs that show no animations, which may be another one. Undefined for any other PNG.
 */
export function readLongestFrame(png: Buffer) {
  let header: Buffer = Buffer.alloc(0);
  let plays: number | undefined;
  const shared: Buffer[] = [];
  const frames: Frame[] = [];
  for (const { type, data } of readChunks(png)) {
    if (type === "IHDR") header = data;
    else if (type === "acTL") plays = data.readUInt32BE(4);
    else if (type === "IDAT" && plays === undefined) return undefined;
    else if (type === "IDAT") frames.at(-1)?.data.push(data);
    else if (type === "fdAT") frames.at(-1)?.data.push(data.subarray(4));
    else if (type === "fcTL") {
      const [width = 0, height = 0, left = 0, top = 0] = [4, 8, 12, 16].map((at) =>
        data.readUInt32BE(at),
      );
      const seconds = data.readUInt16BE(20) / (data.readUInt16BE(22) || 100);
      const leaves = (["itself", "hole"] as const)[data[24] ?? 0] ?? "nothing";
      const replaces = data[25] === 0;
      frames.push({ width, height, left, top, seconds, leaves, replaces, data: [] });
    } else if (frames.every((frame) => frame.data.length === 0))
      shared.push(writeChunk(type, data));
  }
  if (frames.length === 0 || header.readUInt32BE(0) * header.readUInt32BE(4) > mostPixels)
    return undefined;
  const times = frames.map(({ seconds }) => seconds);
  const shown = plays === 0 ? times.indexOf(Math.max(...times)) : frames.length - 1;
  const last = frames[shown];
  const toPng = ({ width, height, data }: Frame) => {
    const size = Buffer.from(header);
    size.writeUInt32BE(width, 0);
    size.writeUInt32BE(height, 4);
    const chunks = [writeChunk("IHDR", size), ...shared, writeChunk("IDAT", Buffer.concat(data))];
    const end = writeChunk("IEND", Buffer.alloc(0));
    return Buffer.concat([png.subarray(0, signatureLength), ...chunks, end]);
  };
  const layersOf = (frame: Frame) => {
    const { width, height, left, top } = frame;
    const area = { create: { width, height, channels: 4 as const, background: "black" } };
    const hole = { input: area, left, top, blend: "dest-out" as const };
    if (frame !== last && frame.leaves === "hole") return [hole];
    const drawn = { input: toPng(frame), left, top };
    return frame.replaces ? [hole, drawn] : [drawn];
  };
  const [width, height] = [header.readUInt32BE(0), header.readUInt32BE(4)];
  const seen = frames
    .slice(0, shown + 1)
    .filter((frame) => frame === last || frame.leaves !== "nothing");
  const first = seen.findLastIndex(
    (frame) => frame.replaces && frame.width === width && frame.height === height,
  );
  return { width, height, layers: seen.slice(Math.max(0, first)).flatMap(layersOf) };
}
