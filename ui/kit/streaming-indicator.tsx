/*
 * Shows that an answer is coming, with a small animation and a verb that changes every five
 * seconds. `variant` chooses dots or bars and the list of words, which the kit texts hold as one
 * string parted by ", ". `useRotatingWord` picks the word, and `useScrambledVerb` turns each
 * change into frames made by `scrambleVerb`. Screen readers get the fixed label, as the flickering
 * letters are hidden from them.
 */
import { type CSSProperties, useEffect, useRef, useState } from "react";
import { cn } from "./cn.ts";
import { scrambleVerb } from "./streaming-verbs.ts";
import { useKitTexts } from "./texts.ts";
import "./streaming-indicator.css";

const verbLastsMs = 5000;

/** Heights in pixels, times in seconds. */
const bars = [
  { low: 5, high: 15, duration: 1, delay: 0 },
  { low: 7, high: 19, duration: 1.2, delay: 0.12 },
  { low: 4, high: 13, duration: 1.1, delay: 0.25 },
  { low: 8, high: 20, duration: 1.05, delay: 0.08 },
  { low: 5, high: 11, duration: 1.3, delay: 0.3 },
];

interface StreamingIndicatorProps {
  /** `initial` until the answer has something to show. */
  variant: "initial" | "streaming";
  className?: string;
}

/** One line of fixed height that says that an answer is on its way. */
export function StreamingIndicator({ variant, className }: StreamingIndicatorProps) {
  const texts = useKitTexts();
  const isInitial = variant === "initial";
  // The key remounts `VerbLabel` when the variant changes, so the new list starts at once, without
  // a scramble from the old word.
  return (
    <div
      role="status"
      aria-label={texts.answering}
      className={cn("flex h-chip items-center gap-2 text-small text-3", className)}
    >
      {isInitial ? <ThinkingDots /> : <WorkingBars />}
      <VerbLabel
        key={variant}
        words={(isInitial ? texts.thinkingWords : texts.workingWords).split(", ")}
      />
    </div>
  );
}

function ThinkingDots() {
  return (
    <span className="flex gap-0.5">
      {bars.map((_, index) => (
        <i
          key={index}
          className="streaming-dot size-1 rounded-full bg-current"
          style={{ animationDelay: `${index * 0.07}s` }}
        />
      ))}
    </span>
  );
}

function WorkingBars() {
  return (
    <span className="flex gap-0.5">
      {bars.map(({ low, high, duration, delay }, index) => (
        <i
          key={index}
          className="streaming-bar h-chip w-0.5 rounded-full bg-current"
          style={
            {
              "--low": low / 20,
              "--high": high / 20,
              animationDuration: `${duration}s`,
              animationDelay: `${delay}s`,
            } as CSSProperties
          }
        />
      ))}
    </span>
  );
}

function VerbLabel({ words }: { words: readonly string[] }) {
  return <span aria-hidden>{useScrambledVerb(useRotatingWord(words))}...</span>;
}

function useRotatingWord(words: readonly string[]): string {
  const [step, setStep] = useState(() => Math.floor(Math.random() * words.length));
  useEffect(() => {
    const timer = setInterval(() => setStep((last) => last + 1), verbLastsMs);
    return () => clearInterval(timer);
  }, []);
  // `step` only grows and the remainder wraps it: with 12 words, step 14 gives the word at index
  // 2. An empty list gives "".
  return words[step % words.length] ?? "";
}

function useScrambledVerb(verb: string): string {
  const [text, setText] = useState(verb);
  const shown = useRef(verb);
  useEffect(() => {
    // True on mount, so the first word stands there without animation.
    if (verb === shown.current) return undefined;
    const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
    const start = performance.now();
    let frame = requestAnimationFrame(function step() {
      // Letters settle every 60 ms over the longer word: from "assembling" to "cooking" the text
      // matches by 600 ms, which ends the loop.
      const next = isCalm ? verb : scrambleVerb(verb, shown.current, performance.now() - start);
      setText(next);
      if (next === verb) shown.current = verb;
      else frame = requestAnimationFrame(step);
    });
    // `frame` holds the latest request, so this stops the loop in mid-word too.
    return () => cancelAnimationFrame(frame);
  }, [verb]);
  return text;
}
