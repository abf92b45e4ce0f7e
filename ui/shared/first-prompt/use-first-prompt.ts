/*
 * Gives components below FirstPromptContext the status of the flow and the function that sends
 * events to it.
 */
import { createContext, use, useSyncExternalStore } from "react";
import type { FirstPromptController } from "./controller.ts";
import { type FirstPromptStatus, toFirstPromptStatus } from "./records.ts";

export const FirstPromptContext = createContext<FirstPromptController | null>(null);

function useFirstPromptController(): FirstPromptController {
  const controller = use(FirstPromptContext);
  if (!controller) throw new Error("useFirstPromptController requires FirstPromptProvider");
  return controller;
}

export function useFirstPromptStatus(): FirstPromptStatus {
  // Both functions are called without the controller as their receiver, so they must not depend on
  // "this".
  const { subscribe, getSnapshot } = useFirstPromptController();
  return toFirstPromptStatus(useSyncExternalStore(subscribe, getSnapshot));
}

export function useFirstPromptSend(): FirstPromptController["send"] {
  return useFirstPromptController().send;
}
