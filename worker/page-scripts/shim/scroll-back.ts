import { whenParsed } from "../dom.ts";

const drawMs = 50;
/** What makes a loaded page longer after this may be the user's own doing. */
const longestGrowthMs = 2_000;

/** Where the page will be once it is long enough. */
let awaited: number | null = null;

let last = 0;

/** A page whose frame is removed no longer knows its place when it ends. */
export function followPlace(): void {
  window.addEventListener("scroll", () => (last = window.scrollY), { passive: true });
}

/** For the page that replaces this one. */
export const placeToTell = (): number => awaited ?? last;

/** Goes to where the former page was. Most scripts draw the page only after it is parsed. */
export function scrollBack(place: number): void {
  let reached = 0;
  awaited = place;
  whenParsed(() => {
    let endsAt = performance.now() + longestGrowthMs;
    (function step() {
      // The scripts that draw the page may take long to come.
      if (document.readyState !== "complete") endsAt = performance.now() + longestGrowthMs;
      // Otherwise the user, the address or the app has chosen another place.
      const isUntouched = window.scrollY === reached;
      if (isUntouched) window.scrollTo({ top: place, behavior: "instant" });
      reached = window.scrollY;
      if (isUntouched && reached < Math.floor(place) && performance.now() < endsAt)
        setTimeout(step, drawMs);
      else awaited = null;
    })();
  });
}
