/*
 * Checks in a browser that ages read correctly in two languages and that a mounted `Age` moves on
 * by itself.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { renderHook } from "vitest-browser-react";
import { showLanguage, useTranslator } from "#ui/base/translations/translator.ts";
import { Age, ageText } from "./age.tsx";

/**
 * Months count from 0, so this is noon on 10 March.
 */
const now = new Date(2026, 2, 10, 12, 0);

test("an age is told by its largest unit, in the shown language", async () => {
  const { result, act } = await renderHook(() => useTranslator());
  const age = (...date: [number, number, number, number?, number?, number?]) =>
    ageText(new Date(...date), Number(now), result.current);
  expect([
    age(2026, 2, 10, 12, 0, 40),
    age(2026, 2, 10, 11, 59, 50),
    age(2026, 2, 10, 11, 58, 50),
    age(2026, 2, 10, 9, 30),
    age(2026, 2, 9, 1),
    age(2026, 1, 26),
    age(2025, 11, 26),
    age(2024, 1, 26),
  ]).toEqual([
    "moments ago",
    "moments ago",
    "1 minute ago",
    "2 hours ago",
    "1 day ago",
    "12 days ago",
    "2 months ago",
    "2 years ago",
  ]);

  await act(() => showLanguage("pt-BR"));
  expect(age(2026, 2, 10, 9, 30)).toBe("há 2 horas");
  // The language is shared beyond this test, and the next one expects English.
  await act(() => showLanguage("en"));
});

test("an age grows with the date's own minutes", async () => {
  vi.useFakeTimers({ now });
  onTestFinished(() => void vi.useRealTimers());
  // 119 seconds make one full minute. The three seconds added below bring it to 122, so the text
  // must change without a new render from outside.
  const of = new Date(Number(now) - 119_000);
  const { result, act } = await renderHook(() => Age({ of }));
  expect(result.current).toBe("1 minute ago");
  await act(() => vi.advanceTimersByTime(3000));
  expect(result.current).toBe("2 minutes ago");
});
