import type {
  VersionPreviewIntent,
  VersionPreviewInvocationRef,
  VersionPreviewProjectedState as VersionPreviewState,
  VersionPreviewSession,
  VersionPreviewSettlement,
  VersionPreviewWindowTypes,
} from "#bridge/shared/machines/version-preview.ts";
import type { RepositoryOutcome } from "../operations/records.ts";
import type { RestoreToMessageParams } from "../operations/restore-to-message.ts";
import type { RevertVersionParams } from "../operations/revert-version.ts";
import type { TurnChange } from "../operations/undo-turn.ts";

export type { VersionPreviewState };
export type StateOf<Type extends VersionPreviewState["type"]> = VersionPreviewState & {
  type: Type;
};

export interface VersionPreviewActorState {
  state: VersionPreviewState;
  activeInvocationRef: VersionPreviewInvocationRef | null;
  lastSettlement: VersionPreviewSettlement | null;
}

type Failure = { error: { message: string } };

/** How a command has ended. */
export type CommandResult =
  | { type: "ORIGIN_RESOLVED"; branch: string }
  | { type: "ORIGIN_RESOLUTION_FAILED" }
  | { type: "CHECKOUT_SUCCEEDED" | "RETURN_SUCCEEDED" | "SWITCH_BRANCH_SUCCEEDED" }
  | ({ type: "CHECKOUT_FAILED" | "RETURN_FAILED" | "SWITCH_BRANCH_FAILED" } & Failure)
  | { type: "RESTORE_SUCCEEDED"; repositoryOutcome: RepositoryOutcome }
  | ({ type: "RESTORE_FAILED"; /** It got as far as the branch. */ isOnBranch: boolean } & Failure);

export type VersionPreviewEvent =
  | VersionPreviewIntent
  | (CommandResult & { invocationRef: VersionPreviewInvocationRef })
  | { type: "RECONCILE_REQUESTED" }
  /** Without a branch, the app is at an earlier version. */
  | { type: "RECONCILED"; branch: string | null };

export interface CheckoutCommand {
  type: "checkout" | "return" | "switch-branch";
  ref: string;
  originBranch?: string | null;
}

export type RestoreCommand =
  | ({ type: "restore" } & Omit<RevertVersionParams, "appId">)
  | ({ type: "restore-to-message" } & Omit<RestoreToMessageParams, "appId">)
  | ({ type: "change-turn" } & Omit<TurnChange, "appId">);

/** The commands of an operation that a window has started. */
export type OperationCommand =
  | { type: "resolve-origin" }
  | CheckoutCommand
  | RestoreCommand
  | { type: "notify-error"; message: string };

export type VersionPreviewCommand =
  | { type: "reconcile" }
  | (OperationCommand & { invocationRef: VersionPreviewInvocationRef });

export interface VersionPreviewTypes extends VersionPreviewWindowTypes {
  state: VersionPreviewActorState;
  event: VersionPreviewEvent;
  command: VersionPreviewCommand;
  outcome: never;
}

export const closed: StateOf<"closed"> = { type: "closed" };

/** Each window decides for itself which diff it shows. */
export const noDiff = { selectedDiffFile: null, isDiffVisible: false } as const;

export function emptySession(appId: number): VersionPreviewSession {
  return {
    appId,
    originBranch: null,
    targetVersionId: null,
    checkedOutVersionId: null,
    exitIntent: { type: "none" },
    ...noDiff,
  };
}
