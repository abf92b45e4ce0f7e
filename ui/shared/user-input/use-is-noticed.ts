import { useEffect, useState } from "react";

/**
 * The next question takes the same place at once: the second press of a double click must not answer
 * one that nobody has read.
 */
const msToNotice = 700;

/** Whether a question has been in view for long enough to be answered on purpose. */
export function useIsNoticed(): boolean {
  const [isNoticed, setNoticed] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setNoticed(true), msToNotice);
    return () => clearTimeout(timer);
  }, []);
  return isNoticed;
}
