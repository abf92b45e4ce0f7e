import { useTranslator } from "#ui/base/translations/translator.ts";
import { FlagRow, SelectRow } from "./controls.tsx";
import { useSettingWriter } from "./use-setting-writer.ts";

interface LimitOption {
  value: number;
  label: string;
  description: string;
}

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
      label: "Economy (2)",
      description: "Minimal context to reduce token usage and improve response times.",
    },
    {
      value: 3,
      label: "Default (3)",
      description: "Balanced context size for most conversations.",
    },
    {
      value: 5,
      label: "Plus (5)",
      description: "Slightly higher context size for detailed conversations.",
    },
    {
      value: 10,
      label: "High (10)",
      description: "Extended context for complex conversations requiring more history.",
    },
    {
      value: 100,
      label: "Max (100)",
      description: "Maximum context (not recommended due to cost and speed).",
    },
  ],
};

const maxToolCallSteps: Limit = {
  key: "maxToolCallSteps",
  defaultValue: 250,
  options: [
    {
      value: 50,
      label: "Low (50)",
      description: "Limits tool calls to 50. Good for focused tasks.",
    },
    {
      value: 100,
      label: "Medium (100)",
      description: "Moderate limit for straightforward multi-step tasks.",
    },
    { value: 250, label: "Default (250)", description: "Balanced limit for most tasks." },
    {
      value: 500,
      label: "High (500)",
      description: "Extended limit for complex, long-running tasks (may increase cost and time).",
    },
    {
      value: 800,
      label: "Maximum (800)",
      description: "Allows up to 800 tool calls for exceptionally large tasks.",
    },
  ],
};

interface LimitRowProps {
  id: string;
  label: string;
  placeholder: string;
  limit: Limit;
}

function LimitRow({ limit: { key, defaultValue, options }, ...row }: LimitRowProps) {
  const { settings, write } = useSettingWriter();
  const current = settings?.[key] ?? defaultValue;
  const describe = (limit: number) => options.find(({ value }) => value === limit)?.description;
  return (
    <SelectRow
      {...row}
      description={describe(current) ?? describe(defaultValue)}
      value={current}
      options={options.map(({ value, label }) => ({ value, label }))}
      // The default is not stored, so that it follows a later version's default.
      onChange={(value) => write({ [key]: value === defaultValue ? undefined : value })}
    />
  );
}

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

export function ContextCompactionSwitch() {
  return (
    <FlagRow
      id="context-compaction"
      flag="enableContextCompaction"
      isOnByDefault
      label="Context Compaction"
      description="Automatically compact long conversations to stay within context limits. Original messages are preserved in the app data directory."
    />
  );
}
