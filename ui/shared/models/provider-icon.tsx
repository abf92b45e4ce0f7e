/*
 * Picks and draws the icon of a model. `ModelIcon` asks `providerIconKind` for a kind, first by
 * patterns on the API name and then by provider id, and `ProviderIcon` looks that kind up in the
 * icon table.
 */
import {
  Aperture,
  Asterisk,
  AudioWaveform,
  CircleDot,
  CircleSlash2,
  Cpu,
  Fish,
  Hexagon,
  Layers,
  type LucideIcon,
  Moon,
  Server,
  Sparkle,
  Split,
  Triangle,
  Zap,
} from "lucide-react";
import { AccentMark } from "#ui/kit/accent-mark.ts";

/** Signs from the product's own icon set that recall each brand. */
const icons = {
  anthropic: Asterisk,
  openai: Aperture,
  gemini: Sparkle,
  kimi: Moon,
  zai: Zap,
  qwen: Hexagon,
  deepseek: Fish,
  minimax: AudioWaveform,
  grok: CircleSlash2,
  openrouter: Split,
  azure: Triangle,
  bedrock: Layers,
  ollama: Cpu,
  lmstudio: Server,
  "velkrin-studio": AccentMark,
  custom: CircleDot,
} satisfies Record<string, LucideIcon>;

/**
 * Taken from the keys of `icons`, so both tables below can only name kinds that have an icon.
 */
export type ProviderIconKind = keyof typeof icons;

/**
 * The first match wins. "claude" is found anywhere in the name, while the other patterns hold only
 * at its start.
 */
const kindsByModelName: readonly [RegExp, ProviderIconKind][] = [
  [/^anthropic\/|claude/i, "anthropic"],
  [/^(openai\/|gpt-|gpt5)/i, "openai"],
  [/^(google\/|gemini)/i, "gemini"],
  [/^(moonshotai\/|kimi)/i, "kimi"],
  [/^(z-ai\/|glm-)/i, "zai"],
  [/^qwen[/-]/i, "qwen"],
  [/^deepseek[/-]/i, "deepseek"],
  [/^minimax[/-]/i, "minimax"],
  [/^grok-/i, "grok"],
];

/**
 * Keys are provider ids, not kinds: "google" and "vertex" both give "gemini", and "xai" gives
 * "grok".
 */
const kindsByProvider: Readonly<Record<string, ProviderIconKind>> = {
  anthropic: "anthropic",
  openai: "openai",
  google: "gemini",
  vertex: "gemini",
  xai: "grok",
  openrouter: "openrouter",
  minimax: "minimax",
  azure: "azure",
  bedrock: "bedrock",
  auto: "velkrin-studio",
  ollama: "ollama",
  lmstudio: "lmstudio",
};

interface ModelIconProps {
  providerId: string;
  apiName?: string;
}

/** The model's maker decides before the provider that serves it. */
export function providerIconKind({ providerId, apiName = "" }: ModelIconProps): ProviderIconKind {
  // Provider "azure" with "gpt-5.5" gives "openai"; without a name no pattern matches, so it gives
  // "azure". An id in neither table ends as "custom".
  const byName = kindsByModelName.find(([pattern]) => pattern.test(apiName));
  return byName?.[1] ?? kindsByProvider[providerId] ?? "custom";
}

export function ProviderIcon({ brand }: { brand: ProviderIconKind }) {
  const Icon = icons[brand];
  return <Icon className={brand === "velkrin-studio" ? "text-hue-indigo" : undefined} />;
}

export function ModelIcon(model: ModelIconProps) {
  return (
    <span className="inline-flex shrink-0 icon-16">
      <ProviderIcon brand={providerIconKind(model)} />
    </span>
  );
}
