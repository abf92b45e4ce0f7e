/*
 * Follows a plan from its text to the chat that carries it out. An update stores the plan under
 * its chat, an exit removes the annotations that it names, and a handoff leads on to the target
 * chat. What the user is doing decides how much of this moves the view: while he types elsewhere,
 * the state changes but the panel and the page stay.
 */
import { useRouter } from "@tanstack/react-router";
import { useStore } from "jotai";
import { useEffect } from "react";
import { planEvents } from "#bridge/contracts/plan.ts";
import { createEventClient } from "#bridge/window/clients.ts";
import { isWritingElsewhere } from "#ui/base/chat-tabs/select-chat.ts";
import { isTypingBesideChat } from "#ui/base/main-content.ts";
import { openChatTabAtom } from "#ui/base/state/chat-tabs.ts";
import { withEntry, withoutEntry } from "#ui/base/state/collections.ts";
import { previewModeAtom } from "#ui/base/state/panels.ts";
import {
  planAcceptInNewChatAtom,
  planAnnotationsAtom,
  planStateAtom,
  removePlanAnnotation,
} from "#ui/base/state/plans.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";

const plan = createEventClient(planEvents);

/** Shows a plan when the model has written it, and the chat in which an accepted one goes on. */
export function usePlanEvents(): void {
  const store = useStore();
  const router = useRouter();

  useEffect(() => {
    // Runs on every update and exit, so that a choice made for one text of the plan does not carry
    // over to the next.
    const forgetChoice = (chatId: number) =>
      store.set(planAcceptInNewChatAtom, (choices) => withoutEntry(choices, chatId));
    const ends = [
      plan.onUpdate(({ chatId, plan: content, title, summary }) => {
        forgetChoice(chatId);
        store.set(planStateAtom, ({ plansByChatId }) => ({
          plansByChatId: withEntry(plansByChatId, chatId, { content, title, summary }),
        }));
        // The user may be in another chat, and at work in its panel. After an undo there may be none.
        const isShown = store.get(selectedChatIdAtom) === chatId && !isTypingBesideChat();
        // An empty plan is stored like any other but does not open the panel.
        if (content && isShown) store.set(previewModeAtom, "plan");
      }),
      plan.onExit(({ chatId, commentIds }) => {
        // The plan itself stays in the state after the exit.
        forgetChoice(chatId);
        for (const id of commentIds)
          store.set(planAnnotationsAtom, (all) => removePlanAnnotation(all, chatId, id));
      }),
      plan.onHandoffPresentation(({ sourceChatId, targetChatId, appId }) => {
        // Only a tab is opened here. Without the return, the page would change under the user's
        // hands.
        if (isWritingElsewhere(router, sourceChatId)) {
          store.set(openChatTabAtom, targetChatId);
          return;
        }
        // Selection and route must name the same chat: a handoff to chat 6 of app 1 selects 6 and
        // goes to /chat?id=6&appId=1.
        store.set(previewModeAtom, "preview");
        store.set(selectedChatIdAtom, targetChatId);
        void router.navigate({ to: "/chat", search: { id: targetChatId, appId } });
      }),
    ];
    return () => {
      for (const end of ends) end();
    };
  }, [store, router]);
}
