/// <reference lib="dom" />

/** The connection to the host; what is sent before it opens waits. */
export function connectSocket(options: {
  path: string;
  /** Tells the host, by a way that no frame has, which connection is this page's. */
  announce(nonce: string): void;
  onPacket(packet: Uint8Array): void;
}): { send(packet: Uint8Array): void } {
  const nonce = crypto.randomUUID();
  const socket = new WebSocket(`${options.path}?nonce=${nonce}`);
  socket.binaryType = "arraybuffer";
  options.announce(nonce);

  let waiting: Uint8Array[] = [];
  const write = (packet: Uint8Array) => socket.send(packet as Uint8Array<ArrayBuffer>);
  socket.addEventListener("open", () => {
    waiting.forEach(write);
    waiting = [];
  });
  socket.addEventListener("message", ({ data }: MessageEvent<ArrayBuffer>) =>
    options.onPacket(new Uint8Array(data)),
  );
  return {
    send(packet) {
      if (socket.readyState === WebSocket.CONNECTING) waiting.push(packet);
      else write(packet);
    },
  };
}
