/*
 * Two select rows for numeric limits on the chat. Each limit is described by a `Limit` record with
 * its settings key, its default and its options, and `LimitRow` does the work for both: it reads
 * the number, finds the matching option and writes the choice. A further limit needs its key in
 * `Limit`, a record and a small component.
 */
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { SelectRow } from "./controls.tsx";
import { useSettingWriter } from "./use-setting-writer.ts";

interface LimitOption {
  value: number;
  label: Phrase;
  description: Phrase;
}

/**
 * `defaultValue` must be among `options`: `LimitRow` falls back to that option for its
 * description, and choosing it is how a user gets back to an unset limit.
 */
interface Limit {
  key: "maxChatTurnsInContext" | "maxToolCallSteps";
  /** What the host uses while nothing is stored. */
  defaultValue: number;
  options: readonly LimitOption[];
}

const maxChatTurns: Limit = {
  key: "maxChatTurnsInContext",
  defaultValue: 3,
  options: [
    {
      value: 2,
      label: phrase("settings:rows.economy2"),
      description: phrase("settings:rows.minimalContextReduceToken"),
    },
    {
      value: 3,
      label: phrase("settings:rows.default3"),
      description: phrase("settings:rows.balancedContextSizeMost"),
    },
    {
      value: 5,
      label: phrase("settings:rows.plus5"),
      description: phrase("settings:rows.slightlyHigherContextSize"),
    },
    {
      value: 10,
      label: phrase("settings:rows.high10"),
      description: phrase("settings:rows.extendedContextComplexConversations"),
    },
    {
      value: 100,
      label: phrase("settings:rows.max100"),
      description: phrase("settings:rows.maximumContextNotRecommended"),
    },
  ],
};

const maxToolCallSteps: Limit = {
  key: "maxToolCallSteps",
  defaultValue: 250,
  options: [
    {
      value: 50,
      label: phrase("settings:rows.low50"),
      description: phrase("settings:rows.limitsToolCalls50"),
    },
    {
      value: 100,
      label: phrase("settings:rows.medium100"),
      description: phrase("settings:rows.moderateLimitStraightforwardMulti"),
    },
    {
      value: 250,
      label: phrase("settings:rows.default250"),
      description: phrase("settings:rows.balancedLimitMostTasks"),
    },
    {
      value: 500,
      label: phrase("settings:rows.high500"),
      description: phrase("settings:rows.extendedLimitComplexLong"),
    },
    {
      value: 800,
      label: phrase("settings:rows.maximum800"),
      description: phrase("settings:rows.allowsUp800Tool"),
    },
  ],
};

interface LimitRowProps {
  id: string;
  label: string;
  /**
   * Seen when the stored number matches none of the options.
   */
  placeholder: string;
  limit: Limit;
}

function LimitRow({ limit: { key, defaultValue, options }, ...row }: LimitRowProps) {
  const { settings, write } = useSettingWriter();
  // `??` replaces a missing value alone, so a stored 0 would stay 0.
  const current = settings?.[key] ?? defaultValue;
  const { t } = useTranslator();
  const chosen = options.find(({ value }) => value === current);
  // With a stored 7 for the chat turns, `chosen` is undefined and the description is that of 3.
  // `value` remains 7, so the select does not claim that 3 is chosen, and the stored number stays
  // until the user picks another.
  const shown = chosen ?? options.find(({ value }) => value === defaultValue);
  // For the chat turns, picking 5 writes 5, while picking 3 writes undefined, and `current`
  // becomes 3 again through the default. The options go to the select without their descriptions,
  // because the row itself shows the one that applies.
  return (
    <SelectRow
      {...row}
      description={shown && t(shown.description)}
      value={current}
      options={options.map(({ value, label }) => ({ value, label }))}
      // The default is not stored, so that it follows a later version's default.
      onChange={(value) => write({ [key]: value === defaultValue ? undefined : value })}
    />
  );
}

/**
 * Differs from `MaxToolCallStepsSetting` just in its texts, its id and its record, so a change of
 * behaviour belongs in `LimitRow`.
 */
export function MaxChatTurnsSetting() {
  const { t } = useTranslator("settings");
  return (
    <LimitRow
      id="max-chat-turns"
      label={t("ai.maxChatTurns")}
      placeholder={t("ai.selectMaxChatTurns")}
      limit={maxChatTurns}
    />
  );
}

export function MaxToolCallStepsSetting() {
  const { t } = useTranslator("settings");
  return (
    <LimitRow
      id="max-tool-call-steps"
      label={t("ai.maxToolCallSteps")}
      placeholder={t("ai.selectMaxToolCallSteps")}
      limit={maxToolCallSteps}
    />
  );
}
