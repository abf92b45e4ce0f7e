import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showWarning } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";

/** Also says which files stay out of the versions, though no rule that is left ignores them. */
export async function discardChanges(appId: number): Promise<void> {
  const { stillIgnored } = await ipcClient.git.discardChanges({ appId });
  if (stillIgnored.length === 0) return;
  const files = stillIgnored.slice(0, 5).join(", ") + (stillIgnored.length > 5 ? ", ..." : "");
  showWarning(phrase("home:shared.versions.stillIgnored", { files }), { duration: 20_000 });
}
