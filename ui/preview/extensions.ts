import type { ComponentType, ReactNode } from "react";
import type { ChatTabPresentation } from "#bridge/shared/window-sessions.ts";

export type PreviewMode = ChatTabPresentation["previewMode"];

/** The modes that the panel does not render itself. */
export type PreviewModeBodies = Partial<
  Record<Exclude<PreviewMode, "preview" | "problems">, ComponentType>
>;

/** The recorder of end-to-end tests, as far as the preview needs it. */
export interface PreviewRecorder {
  /** "busy" is setting up or stopping; "reviewing" waits for the user to finish the test. */
  phase: "idle" | "busy" | "recording" | "reviewing";
  /** What the recorder is busy with. */
  progressMessage: string;
  /** Grows when the recorder needs a fresh frame. */
  reloadKey: number;
  requestStartRecording(startPath?: string): void;
  recordNavigation(path: string): void;
  recordHistoryMove(kind: "back" | "forward" | "reload"): void;
  /** The recording bar and its dialogs; rendered in every mode. */
  statusStrip: ReactNode;
  /** Covers the frame while the recorder is busy. */
  setupOverlay: ReactNode;
}

/** What other features add to the preview panel. It offers only what it is given. */
export interface PreviewExtensions {
  modes?: PreviewModeBodies;
  recorder?: PreviewRecorder;
  /** Adds an annotated screenshot to the composer; returns false when that refused it. */
  onAttachFiles?(files: File[]): boolean;
}
