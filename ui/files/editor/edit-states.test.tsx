import { expect, test } from "vitest";
import type { EntityDisposalRegistry } from "#bridge/shared/entity-disposal.ts";
import { EntityDisposalProvider, useEntityDisposal } from "#ui/base/services/entity-disposal.tsx";
import { renderInWindow } from "#ui/base/test-support/test-window.tsx";
import { publishEditStateAtom, savedState, useUnsavedEditsGuard } from "./edit-states.ts";

const mayClose = () => dispatchEvent(new Event("beforeunload", { cancelable: true }));

test("edits keep the window from closing until they are saved or their app is deleted", async () => {
  let registry: EntityDisposalRegistry | undefined;
  function Guard() {
    registry = useEntityDisposal();
    useUnsavedEditsGuard();
    return null;
  }
  const { store } = await renderInWindow(() => (
    <EntityDisposalProvider>
      <Guard />
    </EntityDisposalProvider>
  ));
  const type = () =>
    store.set(
      publishEditStateAtom,
      { appId: 1, filePath: "a.txt" },
      { ...savedState, isDirty: true },
    );
  type();
  await expect.poll(mayClose).toBe(false);
  registry?.disposeForApp(1);
  // The editor of the deleted app's file is still open for a moment.
  type();
  await expect.poll(mayClose).toBe(true);
});
