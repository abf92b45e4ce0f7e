/*
 * Shows the agent's to-dos as a foldable strip. Folded, the header gives one line for the current
 * state and a count; unfolded, it gives the total and the list below shows the entries. Whether it
 * is open is kept here, while the to-dos and `isWorking` come from the caller. The status icon is
 * shared by header and list, so both agree on what counts as running.
 */
import { Circle, CircleCheck, ListChecks } from "lucide-react";
import { useState } from "react";
import type { AgentTodo } from "#bridge/contracts/agent.ts";
import { cn } from "#ui/kit/cn.ts";
import { Collapse } from "#ui/kit/collapse.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { StripToggle } from "./strip.tsx";

interface TodoListPanelProps {
  todos: readonly AgentTodo[];
  isWorking: boolean;
}

/** What the agent works through in the current turn. */
export function TodoListPanel({ todos, isWorking }: TodoListPanelProps) {
  const { t } = useTranslator("chat");
  const [isExpanded, setExpanded] = useState(false);
  // Stays below the hooks, because React needs them to run in the same order on every render, also
  // when the list is empty.
  if (todos.length === 0) return null;
  const done = todos.filter(({ status }) => status === "completed").length;
  // Takes the first to-do in progress. If there is none, a made-up entry stands in, which is why
  // the type has no id: "completed" when the counts match, otherwise "pending". With one of two
  // done and the other running, the header reads that one's text and "(1/2)".
  const headline: Omit<AgentTodo, "id"> =
    todos.find(({ status }) => status === "in_progress") ??
    (done === todos.length
      ? { status: "completed", content: t("allTasksCompleted") }
      : { status: "pending", content: t("noTaskInProgress") });
  return (
    <section>
      <StripToggle open={isExpanded} onToggle={setExpanded}>
        {isExpanded ? (
          <>
            <ListChecks className="text-2" />
            {t("composer.strips.dosCompleted", { done, count: todos.length })}
          </>
        ) : (
          <>
            <TodoStatusIcon status={headline.status} isWorking={isWorking} />
            <span className="own-direction truncate">{headline.content}</span>{" "}
            <span className="text-3">
              ({done}/{todos.length})
            </span>
          </>
        )}
      </StripToggle>
      <Collapse open={isExpanded}>
        <ul className="flex flex-col gap-1.5 px-3 pt-0.5 pb-2.5 text-small icon-14">
          {todos.map(({ id, content, status }) => (
            <li key={id} className="flex items-start gap-2">
              <TodoStatusIcon status={status} isWorking={isWorking} />
              <span
                className={cn("wrap-anywhere", status === "completed" && "text-3 line-through")}
              >
                {content}
              </span>
            </li>
          ))}
        </ul>
      </Collapse>
    </section>
  );
}

/**
 * Keyed by the status values, so a new status in the contract needs an icon here.
 */
const statusIcons = {
  completed: <CircleCheck className="text-ok" />,
  in_progress: <Spinner className="mx-px text-accent" />,
  pending: <Circle className="text-3" />,
};

function TodoStatusIcon({
  status,
  isWorking,
}: {
  status: AgentTodo["status"];
  isWorking: boolean;
}) {
  // Nobody works on what a stopped turn has left open, or while the agent waits for the user.
  const shown = status === "in_progress" && !isWorking ? "pending" : status;
  return <span className="flex h-box items-center">{statusIcons[shown]}</span>;
}
