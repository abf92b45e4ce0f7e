import type { ProtocolSession } from "../browser/protocol-client.ts";

const checkEveryMs = 5_000;
const patienceMs = 5_000;

/** Reports when the page stops answering and when it answers again, until the returned call. */
export function watchResponsiveness(
  session: ProtocolSession,
  onChange: (isResponsive: boolean) => void,
): () => void {
  let timer: NodeJS.Timeout;
  let isStopped = false;
  const check = async () => {
    let isLate = false;
    timer = setTimeout(() => {
      isLate = true;
      onChange(false);
    }, patienceMs).unref();
    // A busy page answers this only when it is free again.
    await session.send("Runtime.evaluate", { expression: "1" }).catch(() => {});
    clearTimeout(timer);
    if (isStopped) return;
    if (isLate) onChange(true);
    timer = setTimeout(() => void check(), checkEveryMs).unref();
  };
  void check();
  return () => {
    isStopped = true;
    clearTimeout(timer);
  };
}
