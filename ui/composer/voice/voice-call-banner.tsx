/*
 * Renders the strip for a voice call: an icon, one line of text and the buttons. It keeps no state
 * of its own, so what it shows follows from `status` and `lastTranscript`, and both buttons only
 * report to the parent.
 */
import { Mic, PhoneOff, Volume2 } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { Tile } from "#ui/kit/tile.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { VoiceCallState } from "./voice-call.ts";

interface VoiceCallBannerProps extends VoiceCallState {
  onEnd: () => void;
  onInterrupt: () => void;
}

export function VoiceCallBanner({
  status,
  lastTranscript,
  onEnd,
  onInterrupt,
}: VoiceCallBannerProps) {
  const { t } = useTranslator("chat");
  // The spinner stands for every status but listening and speaking. The transcript shows only
  // while thinking, because the call keeps `lastTranscript` from the previous turn while it
  // listens and transcribes the next one. Interrupting is offered only while speaking, the one
  // status in which `VoiceCall.interrupt` does something.
  return (
    <section aria-label={t("voiceCall.title")} className="flex items-center gap-2 py-2 pr-2 pl-3">
      <Tile className="bg-accent-wash text-accent">
        {status === "listening" ? <Mic /> : status === "speaking" ? <Volume2 /> : <Spinner />}
      </Tile>
      <div className="min-w-0 flex-1">
        <p className="font-medium">{t("voiceCall.title")}</p>
        <p aria-live="polite" className="truncate text-small text-2">
          {status === "thinking" && lastTranscript
            ? t("voiceCall.youSaid", { transcript: lastTranscript })
            : t(`voiceCall.status.${status}`)}
        </p>
      </div>
      {status === "speaking" && (
        <Button size="sm" onClick={onInterrupt}>
          {t("voiceCall.interrupt")}
        </Button>
      )}
      <IconButton
        label={t("voiceCall.end")}
        tooltipSide="top"
        className="bg-danger-wash text-danger hover:text-danger"
        onClick={onEnd}
      >
        <PhoneOff />
      </IconButton>
    </section>
  );
}
