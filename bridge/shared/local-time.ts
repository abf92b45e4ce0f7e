/** A time in the zone of this machine, as ISO 8601 writes it: `2026-03-01T09:30:00+01:00`. */
export function formatLocalTime(time: Date): string {
  const ahead = -time.getTimezoneOffset();
  const local = new Date(time.getTime() + ahead * 60_000).toISOString().slice(0, 19);
  if (ahead === 0) return `${local}Z`;
  const parts = [Math.trunc(Math.abs(ahead) / 60), Math.abs(ahead) % 60];
  return `${local}${ahead < 0 ? "-" : "+"}${parts.map((part) => String(part).padStart(2, "0")).join(":")}`;
}
