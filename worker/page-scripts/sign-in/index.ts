// Signs the test user in before a recording: sign in, reload at "/", check the session there, and
// report the page on which the app comes to rest.
import { messageOf, whenParsed } from "../dom.ts";
import { onRecorderCommands, postToPanel } from "../panel.ts";
import { type PendingSignIn, readMarker, removeMarker, writeMarker } from "./marker.ts";
import { hasSession, signIn, type TestUser } from "./providers.ts";

const settleWindowMs = 500;
const maxSettleWindows = 3;
const maxHomeRedirects = 3;
const loginRoute = /(^|\/)(log-?in|sign[-_]?in|auth)(\/|$)/i;

/** The window repeats its request whenever a document may have missed it. */
let isBusy = false;

onRecorderCommands("data-velkrin-studio-auth-token", {
  "velkrin-studio-auth-login": ({ auth, nonce }) => {
    if (isBusy) return;
    isBusy = true;
    if (auth.mode === "none") postToPanel({ type: "velkrin-studio-auth-ready", ok: true, nonce });
    else void handleLogin(auth, nonce);
  },
});

whenParsed(() => {
  const pendingNonce = readMarker()?.nonce ?? null;
  postToPanel({ type: "velkrin-studio-auth-bootstrap-ready", pendingNonce });
});

async function handleLogin(user: TestUser, nonce: string): Promise<void> {
  try {
    const marker = readMarker();
    if (marker?.nonce === nonce) {
      if (!(await hasSession(user))) throw new Error("no session after sign-in");
      await settleAtHome(marker);
    } else {
      await signIn(user);
      loadHome({ nonce, homeRedirects: 0, startedAt: Date.now() });
    }
  } catch (error) {
    isBusy = false;
    postToPanel({ type: "velkrin-studio-auth-ready", ok: false, error: messageOf(error), nonce });
    removeMarker();
  }
}

async function settleAtHome(marker: PendingSignIn): Promise<void> {
  // On its login route the app has not picked up the session yet.
  if ((await comesToRest()) && !loginRoute.test(location.pathname)) {
    removeMarker();
    postToPanel({ type: "replaceState", payload: { newUrl: location.href } });
    const path = location.pathname + location.search + location.hash;
    postToPanel({ type: "velkrin-studio-auth-ready", ok: true, path, nonce: marker.nonce });
  } else if (marker.homeRedirects < maxHomeRedirects) {
    loadHome({ ...marker, homeRedirects: marker.homeRedirects + 1 });
  } else throw new Error("the app never settled on a signed-in page after sign-in");
}

async function comesToRest(): Promise<boolean> {
  for (let windows = 0; windows < maxSettleWindows; windows++) {
    const { href } = location;
    await new Promise((resolve) => setTimeout(resolve, settleWindowMs));
    if (location.href === href) return true;
  }
  return false;
}

function loadHome(marker: PendingSignIn): void {
  writeMarker(marker);
  location.replace("/");
}
