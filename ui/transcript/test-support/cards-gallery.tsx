/*
 * Renders the sample tags as a three-column page, with a test chat standing behind the cards.
 * `createWindow` prepares the chat, the query client and an in-memory router, `CardsGallery` wraps
 * the router in their providers, and the router's root route draws `Cards`. The host answers and
 * the plan and blueprint state are set before the first render, so cards that read them find data
 * at once.
 */
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import {
  createMemoryHistory,
  createRootRoute,
  createRouter,
  RouterProvider,
} from "@tanstack/react-router";
import { Provider } from "jotai";
import { useState } from "react";
import { officeContracts } from "#bridge/contracts/office.ts";
import { templateContracts } from "#bridge/contracts/template.ts";
import { appBlueprintStateAtom } from "#ui/base/state/blueprints.ts";
import { planStateAtom } from "#ui/base/state/plans.ts";
import { RequestIdContext } from "../cards/request-id.ts";
import { StreamingMessageContent } from "../message/message-content.tsx";
import { sampleBlueprint, sampleTags, unclosed } from "./sample-tags.ts";
import { TestChat } from "./test-chat.ts";
import { TestProviders } from "./test-providers.tsx";

/** Every card of the transcript: finished, while it streams, and cut off. It needs no host. */
export function CardsGallery() {
  // The function itself is passed, so React calls it for the initial state and keeps the result.
  // Calling it in the render would build a new chat, cache and router each time.
  const [{ chat, router, queryClient }] = useState(createWindow);
  return (
    <QueryClientProvider client={queryClient}>
      <Provider store={chat.store}>
        <TestProviders chat={chat}>
          <RouterProvider router={router} />
        </TestProviders>
      </Provider>
    </QueryClientProvider>
  );
}

function createWindow() {
  const chat = new TestChat();
  const { host, store, chatId } = chat;
  // Turns plain lists into worksheet rows: ["13:25", "High"] becomes { cells: [{ value: "13:25" },
  // { value: "High" }] }.
  const rows = [
    ["Time", "Tide"],
    ["13:25", "High"],
  ].map((values) => ({ cells: values.map((value) => ({ value })) }));
  host.answer(officeContracts.parseFile, () => ({
    kind: "xlsx" as const,
    data: { worksheets: [{ rows }] },
  }));
  host.answer(templateContracts.getThemes, () => [
    { id: "default", name: "Default", description: "", icon: "", prompt: "" },
  ]);
  store.set(planStateAtom, { plansByChatId: new Map([[chatId, { title: "Tides", content: "" }]]) });
  store.set(appBlueprintStateAtom, (state) => ({
    ...state,
    plansByChatId: new Map([[chatId, sampleBlueprint]]),
  }));
  // Without retries a failed query shows its error state at once instead of staying in loading
  // through repeated attempts.
  return {
    chat,
    queryClient: new QueryClient({ defaultOptions: { queries: { retry: false } } }),
    router: createRouter({
      routeTree: createRootRoute({ component: Cards }),
      history: createMemoryHistory(),
    }),
  };
}

/**
 * Each sample yields three neighbouring elements in the order of the headings, which is what puts
 * them in the right columns of the grid. The last two get the same unclosed text and differ in
 * `isStreaming` alone.
 */
function Cards() {
  return (
    <div className="grid h-full grid-cols-3 content-start items-start gap-x-4 gap-y-2 overflow-y-auto p-4 *:min-w-0">
      {["Finished", "Streaming", "Cut off"].map((state) => (
        <h2 key={state} className="text-small font-semibold text-2">
          {state}
        </h2>
      ))}
      <RequestIdContext value={sampleBlueprint.requestId}>
        {Object.entries(sampleTags).flatMap(([name, text]) => [
          <StreamingMessageContent key={name} text={text} isStreaming={false} />,
          <StreamingMessageContent key={`${name} streaming`} text={unclosed(text)} isStreaming />,
          <StreamingMessageContent
            key={`${name} cut off`}
            text={unclosed(text)}
            isStreaming={false}
          />,
        ])}
      </RequestIdContext>
    </div>
  );
}
