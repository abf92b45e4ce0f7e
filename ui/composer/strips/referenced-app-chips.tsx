/*
 * Shows a chip for each app that the chat refers to, with a button that removes the reference. The
 * list is read from the shared chat query; a removal goes over IPC and then invalidates that
 * query, so the chip disappears when the fresh data arrives.
 */
import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { Link2, X } from "lucide-react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { chatQuery } from "#ui/base/data/chat-cache.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { Chip, ChipList } from "../chip.tsx";

/** The other apps whose code the chat's tools may read. */
export function ReferencedAppChips({
  chatId,
  isStreaming,
}: {
  chatId: number;
  isStreaming: boolean;
}) {
  const { t } = useTranslator("chat");
  const queryClient = useQueryClient();
  const query = chatQuery(chatId);
  // Picks one field from the chat, so the cache entry is still the whole chat under the same key.
  const { data: apps } = useQuery({ ...query, select: (chat) => chat.referencedApps });
  const removal = useMutation({
    mutationFn: (appId: number) => ipcClient.chat.removeChatReferencedApp({ chatId, appId }),
    // Runs after a failure too. Returning the promise keeps isPending true until the refetch is
    // over, so the buttons stay disabled while the list is out of date.
    onSettled: () => queryClient.invalidateQueries({ queryKey: query.queryKey }),
    meta: { showErrorToast: true },
  });
  // Covers both a chat that is still loading and one without references.
  if (!apps?.length) return null;
  return (
    <div data-testid="referenced-apps-bar" className="flex items-start gap-2 px-3 py-1.5">
      <Tooltip side="top" text={t("referencedApps.description")}>
        <span className="flex h-slim shrink-0 items-center gap-2 text-small text-2 icon-14">
          <Link2 />
          {t("referencedApps.label")}
        </span>
      </Tooltip>
      <ChipList>
        {apps.map(({ id, name }) => (
          <Chip
            key={id}
            data-testid={`referenced-app-chip-${name}`}
            title={isStreaming ? t("referencedApps.removeDisabledWhileStreaming") : undefined}
            className="min-h-slim gap-0.5 py-0 pr-0.5"
          >
            <span className="max-w-[140px] truncate">{name}</span>
            <IconButton
              size="xs"
              label={t("referencedApps.remove", { appName: name })}
              disabled={isStreaming || removal.isPending}
              onClick={() => removal.mutate(id)}
            >
              <X />
            </IconButton>
          </Chip>
        ))}
      </ChipList>
    </div>
  );
}
