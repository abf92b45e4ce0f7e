/*
 * Plays the frames of typingFrames as a line of text with a cursor. The phrases come from a single
 * translation text, one to a line. Screen readers get a fixed label, while the changing letters
 * are hidden from them.
 */
import { useEffect, useState } from "react";
import { cn } from "#ui/kit/cn.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { type TypingFrame, typingFrames } from "./typing-frames.ts";
import "./typing-placeholder.css";

/** Keeps the user company until the answer is complete. */
export function HelpBotTypingPlaceholder() {
  const { t } = useTranslator("home");
  const [characters, setCharacters] = useState<TypingFrame["characters"]>([]);
  useEffect(() => {
    const frames = typingFrames(String(phrase("home:shell.help.waitingPhrases")).split("\n"));
    let timer: ReturnType<typeof setTimeout>;
    const next = () => {
      // The generator never returns, so its value is a frame whenever it is asked.
      const frame = frames.next().value as TypingFrame;
      setCharacters(frame.characters);
      timer = setTimeout(next, frame.ms);
    };
    next();
    // At most one timer is pending, since next sets the following one when it runs; clearing that
    // one stops the series.
    return () => clearTimeout(timer);
  }, []);

  // Opacity rises towards the newest character: with four of them it is 0.8, 0.85, 0.9 and 0.95.
  return (
    // Read out letter by letter it would be a nuisance.
    <div
      role="status"
      aria-label={t("common:kit.answering")}
      className="typing-line flex h-chip items-center"
    >
      <span aria-hidden className="whitespace-pre text-3">
        {characters.map((character, index) => (
          <span
            // Characters only ever come and go at the end.
            key={index}
            className={cn(/\p{Extended_Pictographic}/u.test(character) && "typing-emoji")}
            style={{ opacity: 0.8 + (0.2 * index) / characters.length }}
          >
            {character}
          </span>
        ))}
        <span className="typing-cursor">▌</span>
      </span>
    </div>
  );
}
