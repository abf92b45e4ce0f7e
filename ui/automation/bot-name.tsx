/*
 * Shows a bot's name beside an icon, either as a badge that cuts a long name short or as inline
 * text that does not.
 */
import { Bot } from "lucide-react";
import { Badge } from "#ui/kit/badge.tsx";

export function BotBadge({ name }: { name: string }) {
  return (
    <Badge variant="line">
      <Bot />
      <span className="truncate">{name}</span>
    </Badge>
  );
}

export function BotName({ name }: { name: string }) {
  return (
    <span className="inline-flex items-center gap-1.5 font-medium icon-14">
      <Bot className="text-2" />
      {name}
    </span>
  );
}
