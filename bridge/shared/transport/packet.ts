const kinds = ["request", "send", "reply", "failure", "event", "listen"] as const;

/** What a packet is for; "listen" only asks the bridge script whether a channel may be listened to. */
export type PacketKind = (typeof kinds)[number];

/** The head of a packet. Whoever passes packets on reads this much of them and no more. */
export interface PacketHead {
  kind: PacketKind;
  /** Ties a reply or a failure to its request. */
  id: number;
  channel: string;
}

// One byte for the kind, four for the id, two for the length of the channel.
const fixedBytes = 7;
const encoder = new TextEncoder();
const decoder = new TextDecoder();

export function writePacket({ kind, id, channel }: PacketHead, body: Uint8Array): Uint8Array {
  const name = encoder.encode(channel);
  const packet = new Uint8Array(fixedBytes + name.length + body.length);
  const view = new DataView(packet.buffer);
  view.setUint8(0, kinds.indexOf(kind));
  view.setUint32(1, id);
  view.setUint16(5, name.length);
  packet.set(name, fixedBytes);
  packet.set(body, fixedBytes + name.length);
  return packet;
}

/** Fails for bytes that no `writePacket` made. */
export function readPacket(packet: Uint8Array): PacketHead & { body: Uint8Array } {
  const view = new DataView(packet.buffer, packet.byteOffset, packet.byteLength);
  const kind = kinds[view.getUint8(0)];
  const bodyStart = fixedBytes + view.getUint16(5);
  if (!kind || bodyStart > packet.length) throw new Error("Malformed packet");
  return {
    kind,
    id: view.getUint32(1),
    channel: decoder.decode(packet.subarray(fixedBytes, bodyStart)),
    body: packet.subarray(bodyStart),
  };
}
