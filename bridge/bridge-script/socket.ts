/// <reference lib="dom" />

/** The connection to the host; what is sent before it opens waits. */
export function connectSocket(options: {
  path: string;
  /** Tells the host, by a way that no frame has, which connection is this page's. */
  announce(nonce: string): void;
  onPacket(packet: Uint8Array): void;
}): { send(packet: Uint8Array): void } {
  let waiting: Uint8Array[] = [];
  let socket: WebSocket;

  const connect = () => {
    const nonce = crypto.randomUUID();
    let wasOpen = false;
    socket = new WebSocket(`${options.path}?nonce=${nonce}`);
    socket.binaryType = "arraybuffer";
    options.announce(nonce);
    socket.addEventListener("open", () => {
      wasOpen = true;
      for (const packet of waiting) write(packet);
      waiting = [];
    });
    socket.addEventListener("message", ({ data }: MessageEvent<ArrayBuffer>) =>
      options.onPacket(new Uint8Array(data)),
    );
    socket.addEventListener("close", () => {
      // A page that has missed messages of the host starts anew. A busy machine may also have kept
      // the host from answering in time.
      if (wasOpen) location.reload();
      else connect();
    });
  };
  const write = (packet: Uint8Array) => socket.send(packet as Uint8Array<ArrayBuffer>);

  connect();
  return {
    send(packet) {
      if (socket.readyState === WebSocket.OPEN) write(packet);
      else waiting.push(packet);
    },
  };
}
