/*
 * Puts the planner board together: it loads the tasks of the project in the address, filters them,
 * deals them out to the columns and owns the dialogs for a card. Columns, cards and dialogs only
 * report what the user wants; moves and deletions are sent to the host from here, and the form
 * sends its own saves. The dialogs work on the loaded list and not on the filtered one, so a
 * filter cannot take a card away from an open dialog.
 */
import { useQuery } from "@tanstack/react-query";
import { useNavigate, useSearch } from "@tanstack/react-router";
import { Plus } from "lucide-react";
import { useDeferredValue, useRef, useState } from "react";
import type { PlannerTask, PlannerTaskStatus } from "#bridge/contracts/planner.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { Page, PageHeader } from "#ui/kit/page.tsx";
import { useNow } from "#ui/base/hooks/use-now.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useAction } from "../use-action.ts";
import { useDialogSubject } from "../use-dialog-subject.ts";
import { BoardColumn } from "./board-column.tsx";
import { BoardFilters } from "./board-filters.tsx";
import { endOfColumn, filterCards, noFilter, plannerColumns } from "./board.ts";
import { CardDetailsDialog } from "./card-details-dialog.tsx";
import { type CardDraft, CardFormDialog } from "./card-form-dialog.tsx";
import { PlannerTaskCard } from "./planner-task-card.tsx";

/**
 * One shared array, because a new `[]` at each render would look like a changed value to
 * `useDeferredValue` and cause needless renders.
 */
const noCards: PlannerTask[] = [];

export function PlannerPage() {
  const { t } = useTranslator("home");
  const { appId } = useSearch({ from: "/planner" });
  const navigate = useNavigate();
  // Kept in the page only, so it starts afresh when the page is opened again, unlike the project
  // in the address.
  const [filter, setFilter] = useState(noFilter);
  // The project is part of the key, so each project has its own cached list.
  const list = useQuery({
    queryKey: queryKeys.planner.list({ appId }),
    queryFn: () => ipcClient.planner.listTasks({ appId }),
    meta: { showErrorToast: true },
  });
  const cards = list.data ?? noCards;
  // Deferred, so that a full board renders in slices and input stays responsive.
  const shown = filterCards(useDeferredValue(cards), filter, useNow());

  const form = useDialogSubject<CardDraft>();
  // Takes the version in the list where there is one, so the form follows changes made elsewhere.
  // A new card has no id and matches nothing, so its draft is used as it is; a card that has left
  // the list also falls back to what was opened.
  const edited = cards.find(({ id }) => id === form.subject?.id) ?? form.subject;
  // Holds just the id, so the dialog shows the current card from the list and vanishes when the
  // card is no longer there.
  const details = useDialogSubject<number>();
  // Holds the card itself, so the question can still name its title after the card has left the
  // list.
  const deletion = useDialogSubject<PlannerTask>();
  const detailed = cards.find(({ id }) => id === details.subject);
  const move = useAction(ipcClient.planner.moveTask, {
    failure: t("automation.planner.failedMoveTask"),
  });
  const remove = useAction(ipcClient.planner.deleteTask, {
    success: t("automation.planner.taskDeleted"),
    failure: t("automation.planner.failedDeleteTask"),
  });

  // The new card starts in the project the board is showing and in the given column.
  const addCard = (status: PlannerTaskStatus) => form.show({ appId, status });
  // The end is taken from `cards` and not `shown`, so the card also lands behind those that the
  // filter hides. The moved card counts too: dropped on its own column as the last one, at 7, it
  // goes to 8 and stays last.
  const moveToEnd = (taskId: number, status: PlannerTaskStatus, onSuccess?: () => void) =>
    move.mutate({ taskId, status, position: endOfColumn(cards, status) }, { onSuccess });
  // The dialog would return the focus to the card, which is about to leave its place.
  const board = useRef<HTMLDivElement>(null);
  // Focuses the column by the `data-status` that `BoardColumn` sets, and does nothing if there is
  // no such element. Only the details dialog needs it, after its move has succeeded.
  const focusColumn = (status: PlannerTaskStatus) =>
    board.current?.querySelector<HTMLElement>(`[data-status="${status}"]`)?.focus();

  // `isLoadingError` is true only if the first load failed. When a later refetch fails, the cards
  // that were already loaded stay in view.
  return (
    <Page width="full" className="flex h-full flex-col">
      <PageHeader
        kicker={t("automation.planner.projectWorkspace")}
        title={t("automation.planner.plannerLabel")}
        description={t("automation.planner.moveWorkFromIdea")}
        className="mb-3"
        actions={
          <Button variant="ink" onClick={() => addCard("todo")}>
            <Plus />
            {t("automation.planner.newTask")}
          </Button>
        }
      />
      <div className="mb-4 flex flex-wrap gap-2">
        <BoardFilters
          filter={filter}
          onFilterChange={setFilter}
          appId={appId}
          onAppIdChange={(next) => void navigate({ to: "/planner", search: { appId: next } })}
        />
      </div>
      {list.isLoadingError && (
        <LoadFailure
          title={t("automation.planner.errorLoadingTasks")}
          error={list.error}
          onRetry={list.refetch}
        />
      )}
      <div
        ref={board}
        hidden={list.isLoadingError}
        className="flex min-h-xs flex-1 gap-2 overflow-x-auto"
      >
        {plannerColumns.map((column) => (
          <BoardColumn
            key={column.value}
            column={column}
            cards={shown.filter(({ status }) => status === column.value)}
            onAdd={() => addCard(column.value)}
            onDropCard={(cardId) => moveToEnd(cardId, column.value)}
            renderCard={(card) => (
              <PlannerTaskCard
                card={card}
                onOpen={details.show}
                onEdit={form.show}
                onDelete={deletion.show}
              />
            )}
          />
        ))}
      </div>

      {edited && <CardFormDialog {...form.props} draft={edited} />}
      {detailed && (
        <CardDetailsDialog
          {...details.props}
          card={detailed}
          onEdit={() => form.show(detailed)}
          onDelete={() => deletion.show(detailed)}
          onMove={(status) => moveToEnd(detailed.id, status, () => focusColumn(status))}
        />
      )}
      <ConfirmDialog
        isOpen={deletion.props.open}
        title={t("automation.planner.deleteTask")}
        message={t("automation.planner.removedFromProjectCannot", {
          title: deletion.subject?.title ?? "",
        })}
        confirmText={t("automation.planner.deleteTask2")}
        confirmDisabled={remove.isPending}
        onCancel={deletion.close}
        onConfirm={() => {
          // The dialog is rendered even when there is nothing to delete, hence the check. It
          // closes only on success, so after a failure the user can confirm again.
          if (deletion.subject) remove.mutate(deletion.subject.id, { onSuccess: deletion.close });
        }}
      />
    </Page>
  );
}
