import {
  type ImageGenerationIntent,
  imageGenerationIntentPolicies,
  type ImageGenerationWindowTypes,
  imageGenerationWindowMachine,
} from "#bridge/shared/machines/image-generation.ts";
import { defineFrameworkCoveredMachine, hostHeldLifecycle } from "#host/machines/definition.ts";
import { standIn } from "#host/machines/stand-in.ts";

interface ImageGenerationTypes extends ImageGenerationWindowTypes {
  state: null;
  event: ImageGenerationIntent;
  command: never;
  outcome: never;
}

const { id, remote } = imageGenerationWindowMachine;

/** Generates the images that users ask for; one actor holds the jobs of all apps. */
export const imageGenerationMachine = defineFrameworkCoveredMachine<ImageGenerationTypes>({
  ...standIn,
  id,
  host: "main",
  initialState: () => null,
  lifecycle: { ...hostHeldLifecycle, entityDeletion: "retain", flushOnShutdown: true },
  remote: {
    ...remote,
    projectSnapshot: (_state, key) => remote.unavailableSnapshot(key),
    authorizeSubscribe: () => {},
    authorizeDispatch: () => {},
  },
  remoteIntentDeclaration: { intents: imageGenerationIntentPolicies },
  // No job starts here yet, so there is none to follow.
  remoteOperation: { prepare: () => undefined },
});
