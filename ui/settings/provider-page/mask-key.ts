/**
 * Shortens keys for display: short ones become a fixed mask, longer ones keep four characters at
 * each end.
 */
const ends = (key: string, middle: string) => key.slice(0, 4) + middle + key.slice(-4);

export function maskSettingsApiKey(key: string): string {
  const bullets = "••••••••";
  return key.length < 12 ? bullets : ends(key, bullets);
}

export function maskEnvApiKey(key: string): string {
  return key.length < 8 ? "****" : ends(key, "...");
}
