// A text that a model has read may tell it to send others on: in an address, or into the fields of a
// page. So the user is asked before a site gets what the model has composed itself. An address that he,
// a search or a page has named carries nothing of his.
import { isIP } from "node:net";
import { and, eq } from "drizzle-orm";
import { approvalOpening, ownWordsOpening } from "#bridge/contracts/app-blueprint.ts";
import { isGuardedAddress } from "#bridge/shared/guarded-address.ts";
import { setQuotesAside } from "#bridge/shared/outside-text.ts";
import { splitPrompt } from "#bridge/shared/response-tags/attachment-tags.ts";
import { db, messages, taskChats, tasks } from "#host/core/database/index.ts";
import type { ToolCall } from "../tool-set/tool.ts";
import { mayTryOut } from "./own-preview.ts";
import { isPublic, privateName } from "./public-page.ts";

/** Models know their addresses by heart, and nobody reads there what others have asked for. With what lies below. */
const referenceSites = new Set(
  [
    "developer.mozilla.org nodejs.org typescriptlang.org react.dev vuejs.org svelte.dev angular.dev",
    "vite.dev vitest.dev nextjs.org tailwindcss.com ui.shadcn.com lucide.dev playwright.dev zod.dev",
    "npmjs.com registry.npmjs.org unpkg.com github.com githubusercontent.com stackoverflow.com",
    "postgresql.org sqlite.org supabase.com neon.com vercel.com orm.drizzle.team python.org pypi.org",
    "docs.stripe.com reactrouter.com tanstack.com prisma.io docs.docker.com learn.microsoft.com",
    "developers.google.com fonts.google.com ai.google.dev web.dev developer.chrome.com caniuse.com",
    "radix-ui.com headlessui.com heroicons.com mui.com ant.design recharts.org chartjs.org d3js.org",
    "threejs.org leafletjs.com date-fns.org zustand.docs.pmnd.rs react-hook-form.com motion.dev",
    "expressjs.com fastify.dev hono.dev astro.build remix.run eslint.org prettier.io pnpm.io",
    "storybook.js.org redux.js.org jestjs.io testing-library.com i18next.com socket.io nodemailer.com",
    "wikipedia.org openstreetmap.org unsplash.com picsum.photos placehold.co",
    // Where users make keys for what they build. Others' storage, as in the consoles of clouds, tells its owner who looks.
    "platform.openai.com console.anthropic.com aistudio.google.com console.firebase.google.com",
    "openrouter.ai dashboard.stripe.com resend.com console.neon.tech dashboard.clerk.com",
    "dash.cloudflare.com developers.cloudflare.com docs.netlify.com app.netlify.com",
    "docs.aws.amazon.com account.mapbox.com docs.mapbox.com openweathermap.org themoviedb.org",
    "newsapi.org pexels.com pixabay.com developer.spotify.com console.twilio.com app.sendgrid.com",
    "developer.paypal.com api.slack.com developer.apple.com developer.android.com fonts.googleapis.com",
    // What everybody is told to look up. Only an authority gets a name below these.
    "google.com/search google.com/maps youtube.com support.google.com support.microsoft.com support.apple.com",
    "gov gov.uk gov.au gov.br gov.in gov.za govt.nz gc.ca europa.eu bund.de gob.es gob.mx gouv.fr go.jp go.kr",
  ].flatMap((sites) => sites.split(" ")),
);

/** For each chat. An address is without its protocol, so that it can be found in a text. */
interface Sites {
  /** By somebody else than the model. */
  named: Set<string>;
  /** These know their own address already, whoever has written it. */
  visited: Set<string>;
  /** What the model has opened on each site, in this order, of what others have named. */
  chosen: Map<string, string[]>;
  /** The question about them in a turn for a host: models open many pages at once, and each may wait for minutes. */
  questions: Map<string, Promise<void>>;
  /** What the user lets the model do on which host, such as "press:example.com". */
  allowed: Set<string>;
}
const sitesOfChats = new Map<number, Sites>();
const mostNamed = 20_000;
/** Few questions need more pages of one site. */
const mostChosen = 10;
/** Servers take none that is much longer. A page can give itself one of a megabyte, and link to it. */
const longestAddress = 4_000;
/** In one that was forgotten, the user is asked again. */
const mostChats = 50;

/** Each run of a task has a chat of its own, and mostly nobody is there to answer. So the task keeps the hosts. */
const taskOf = (chatId: number) =>
  db
    .select({ id: tasks.id, allowedSites: tasks.allowedSites })
    .from(tasks)
    .innerJoin(taskChats, eq(taskChats.taskId, tasks.id))
    .where(eq(taskChats.chatId, chatId))
    .get();

/** To send a site whatever the model likes, or to press and change whatever it likes there. */
type Deed = "send" | "press";

function startSites(chatId: number): Sites {
  const kept = taskOf(chatId)?.allowedSites ?? [];
  // Tasks of earlier versions may have a host alone, for both.
  const allowed = kept.flatMap((site) =>
    /^(send|press):/.test(site) ? site : [`send:${site}`, `press:${site}`],
  );
  return {
    named: new Set(),
    visited: new Set(),
    chosen: new Map(),
    questions: new Map(),
    allowed: new Set(allowed),
  };
}

function sitesOf(chatId: number): Sites {
  const sites = sitesOfChats.get(chatId) ?? startSites(chatId);
  sitesOfChats.delete(chatId);
  sitesOfChats.set(chatId, sites);
  const [oldest] = sitesOfChats.keys();
  if (sitesOfChats.size > mostChats && oldest !== undefined) sitesOfChats.delete(oldest);
  return sites;
}

export const withoutProtocol = (url: string) =>
  url.replace(/^https?:\/\/(www\.)?/, "").replace(/[#/]+$/, "");

/** Endings of files, none of which is a domain of the web. Some others are, such as "md" and "zip". */
const endings = [
  String.raw`[cm]?[jt]sx?|json|html?|css|ya?ml|xml|sql|log|bak|txt|csv|pdf|rtf|doc|xls|ppt|\w{3}x|od[pst]`,
  "eml|msg|png|jpe?g|gif|svg|webp|heic|tiff?|bmp|wav|mp[34]|local",
];
const fileNames = String.raw`(?!(?:${endings.join("|")})\b)`;
const hosts = [
  String.raw`(?:[\w-]+\.)+${fileNames}(?:xn--[\w-]+|[a-z]{2,})`,
  String.raw`\d+(?:\.\d+){3}`,
  String.raw`\[[\da-f:.]+\]`,
];
/** Also without a protocol, as people write them. */
const addresses = new RegExp(
  String.raw`(?:https?://)?(?<![\w-])(?:${hosts.join("|")})(?:[/?:]\S*)?`,
  "gi",
);

/** In markup, in Markdown, and as they stand. */
const links =
  /\b(?:href|src)=(?:"([^"]*)"|'([^']*)')|\]\(([^\s)]+)|https?:\/\/[^\s"'<>`\\)\]}|]+/gi;

/** Notes a page that was requested, and where its text leads. Redirects may have led to its `source`. */
export function noteNamedAddresses(chatId: number, page: string, text = "", source = page): void {
  if (Math.max(page.length, source.length) > longestAddress) return;
  const { named, visited } = sitesOf(chatId);
  for (const one of [page, source]) note(visited, withoutProtocol(one));
  if (!isPlain(page) && !isNamedByOthers(withoutProtocol(page), chatId)) return;
  for (const [whole, ...parts] of text.matchAll(links)) {
    const link = parts.find((part) => part !== undefined) ?? whole;
    if (link.length > longestAddress) continue;
    const url = URL.parse(link.replaceAll("&amp;", "&").replace(/[.,;:!]+$/, ""), source);
    if (!url || !/^https?:$/.test(url.protocol)) continue;
    for (const { href } of [url, ...targetsOf(url)]) note(named, withoutProtocol(href));
  }
}

function note(known: Set<string>, address: string): void {
  known.add(address);
  const [path = ""] = address.split(/[?#]/);
  // Whoever knows a page also knows what it lies in.
  for (let end = path.length; end > 0; end = path.lastIndexOf("/", end - 1))
    known.add(path.slice(0, end));
  for (const oldest of known) {
    if (known.size <= mostNamed) break;
    known.delete(oldest);
  }
}

/**
 * A page may repeat what it was asked for, such as the words of a search, and in any form. Only what holds
 * no other address can't come back as one.
 */
const isPlain = (page: string): boolean =>
  /^https?:\/\/[^/]+(\/[\p{L}\p{M}\p{N}@_.~+,()'!*-]+)*\/?$/u.test(decode(page));

export function decode(address: string): string {
  try {
    return decodeURIComponent(address);
  } catch {
    return address;
  }
}

/** Asks before a model opens an address that only it has named. In a browser it can press what is there. */
export async function askBeforeOpening(
  address: string,
  call: ToolCall,
  { inBrowser = false } = {},
): Promise<void> {
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol)) return;
  if (isNamed(url, call.chatId) && !(inBrowser && isUnknownForm(url, call.chatId))) {
    await askBeforeChoosing(url, call);
    return;
  }
  await askBeforeSending(url, url.href, call);
  // Whoever lets the model write on a site that leads on has not let it write to all others.
  for (const target of targetsOf(url)) await askBeforeOpening(target.href, call);
}

/** They lead on to what they have found, by an address of their own for each. */
const searchEngine = /(^|\.)(duckduckgo|google)\.com$/;

/** Whoever has one can give each letter a name below it. */
const domain = /(?<![^.])[^.]+\.((com?|org|net|edu|ac|go[bv]?|or|ne)\.)?[^.]+$/;

/**
 * A page may name an address for each letter, and tell the model to open those that spell what it has read. So may a
 * mail that the user has pasted. So he sees what it has opened on a site before that is much.
 */
export async function askBeforeChoosing(link: URL, call: ToolCall): Promise<void> {
  const [url = link] = searchEngine.test(link.hostname) ? targetsOf(link) : [];
  if (isOfReferenceSite(url)) return;
  // He has listed these pages for each run, in which nobody may be there to answer.
  if (taskOf(call.chatId) && isNamedByUser(withoutProtocol(url.href), call.chatId)) return;
  // Where it may press what it likes, it could tell as much by that.
  if (isAllowed("press", url, call)) return;
  const { chosen, questions } = sitesOf(call.chatId);
  const [site = url.host] = domain.exec(url.host) ?? [];
  const opened = chosen.get(site) ?? [];
  chosen.set(site, opened);
  // A long page is read in parts.
  if (opened.at(-1) !== url.href) opened.push(url.href);
  if (opened.length <= mostChosen) return;
  const key = `${call.requestId} ${url.host}`;
  const question = questions.get(key) ?? askBeforeSending(url, opened.join("\n"), call);
  questions.set(key, question);
  await question;
}

/** Many sites lead on to any address that stands in one of theirs, as search engines do with what they find. */
function targetsOf({ pathname, search, searchParams }: URL): URL[] {
  const inPath = /https?:\/.*/i.exec(decode(pathname));
  const parts = [...searchParams.values(), ...(inPath ? [inPath[0] + search] : [])];
  return parts.flatMap((part) => (/^https?:\//i.test(part) && URL.parse(part)) || []);
}

const isOfReferenceSite = ({ host, pathname }: URL): boolean =>
  [...host.matchAll(/(?<![^.])/g)].some(({ index }) => {
    const site = host.slice(index);
    return referenceSites.has(site) || referenceSites.has(site + /^\/[^/]*/.exec(pathname)?.[0]);
  });

/** These fill in nothing that others could read, but search, sort or turn pages. */
const readingFields = new Set("q query search page sort order tab type state since".split(" "));

/** Such as `Special:EditPage/Talk:Tea`, but not `Portal:Tea`. A path may also hold them encoded. */
const formWithPage = /(:|%3a).+?(\/|%2f)./i;

/**
 * Everybody can write on a reference site, too: such an address may fill in a form, as `?title=` does that
 * of a new issue, or name the page that is to be written. A click would make it public.
 */
const isUnknownForm = (url: URL, chatId: number): boolean =>
  isOfReferenceSite(url) &&
  (formWithPage.test(url.pathname) ||
    [...url.searchParams.keys()].some((field) => !readingFields.has(field))) &&
  !isNamedByOthers(withoutProtocol(url.href), chatId);

/** Pages that deploy a template load its picture from wherever the address says. */
const holdsAddress = /https?(:|%(25)*3a)/i;

export function isNamed(url: URL, chatId: number): boolean {
  const address = withoutProtocol(url.href);
  // No site has such a name, but a text may hold one that ends like a site's.
  if (url.username || url.password || /[^\w.:[\]-]/.test(url.host)) return false;
  return (
    (isOfReferenceSite(url) && !holdsAddress.test(address)) ||
    sitesOf(chatId).visited.has(address) ||
    isNamedByOthers(address, chatId)
  );
}

/** In these countries a domain has three parts, and nobody can buy the last two. */
const countryEndings = [
  String.raw`(co|org|ac)\.uk|(com|org|net)\.(au|br)|com\.(ar|cn|co|hk|mx|my|pe|ph|sg|tr|tw|ua|vn)`,
  String.raw`(co|org)\.(nz|za)|co\.(id|il|in|ke|th)|(co|or|ne|ac)\.(jp|kr)`,
].join("|");

/** A domain by itself has to be bought for each text that it could carry. */
const homePage = new RegExp(
  String.raw`^((app|docs|help|login|mail|my|support)\.)?[\w-]+\.([a-z]+|${countryEndings})$`,
);

function isNamedByOthers(address: string, chatId: number): boolean {
  if (sitesOf(chatId).named.has(address)) return true;
  return homePage.test(address) || isNamedByUser(address, chatId);
}

function isNamedByUser(address: string, chatId: number): boolean {
  const wanted = decode(address);
  const { content, role, chatId: chat } = messages;
  return db
    .select({ content })
    .from(messages)
    .where(and(eq(chat, chatId), eq(role, "user")))
    .all()
    .some((prompt) => {
      const words = wordsOf(prompt.content);
      return words.includes(address) || (!/\s/.test(wanted) && decode(words).includes(wanted));
    });
}

/** Whether an address that is opened from a `page` does what a press on its link would. The user may have named it. */
export function pressesByAddress(address: string, call: ToolCall, page = ""): boolean {
  const url = URL.parse(address);
  return (
    url !== null &&
    isGuardedAddress(url.href, page) &&
    !mayTryOut(url, call) &&
    !isNamedByUser(withoutProtocol(url.href), call.chatId)
  );
}

/**
 * Not what the application has added to his prompt: a model may have written the cards and skills. Nor the blueprint
 * that he has approved, in which he need not even have seen the prompts of the pictures, nor what he quotes: he may
 * have commented on that place of a plan because he does not want it.
 */
function wordsOf(prompt: string): string {
  const { words } = setQuotesAside(splitPrompt(prompt).written);
  const own = words.startsWith(approvalOpening) ? words.split(ownWordsOpening).at(-1) : words;
  return (own ?? "").replaceAll(/^>.*/gm, "");
}

/** A site to which the model may send what it likes could pass it on to any other. */
export function mayLeadTo(url: URL, { page, chatId }: { page: string; chatId: number }): boolean {
  const site = ({ host }: URL) => host.replace(/^www\./, "");
  return (
    site(url) === site(new URL(page)) ||
    sitesOf(chatId).allowed.has(`send:${url.host}`) ||
    isNamed(url, chatId) ||
    isNamedByOthers(withoutProtocol(page), chatId)
  );
}

/** The first address in a text that later counts as the user's own, though only the model has named it. */
export function findComposedAddress(text: string, chatId: number): string | undefined {
  const found = `${text}\n${decode(text)}`.matchAll(addresses);
  return Array.from(found, ([word]) => word.replace(/[^\p{L}\p{N}/]+$/u, "")).find((address) => {
    const url = URL.parse(address.replace(/^(https?:\/\/)?/i, "https://"));
    return (
      url &&
      !sitesOf(chatId).allowed.has(`send:${url.host}`) &&
      (!isNamed(url, chatId) || isUnknownForm(url, chatId))
    );
  });
}

/** Asks once for each site of a chat, and each time where nobody knows the site. */
export async function askBeforeSending(
  page: URL | null,
  text: string,
  call: ToolCall,
): Promise<void> {
  if (page && (isAllowed("send", page, call) || (await isOwnNetwork(page)))) return;
  const inEachRun = page && taskOf(call.chatId) && { inEachRun: true };
  const description = "Send a site what the model has written.";
  const shown = { text, sendsTo: page?.host, ...inEachRun };
  await askForSite(["send"], page, call, { description, shown });
}

export const isAllowed = (deed: Deed, page: URL, call: ToolCall): boolean =>
  sitesOf(call.chatId).allowed.has(`${deed}:${page.host}`) || mayTryOut(page, call);

/**
 * Whoever lets the model open an address, as that of a search, has not let it press "Delete" where he is
 * signed in. Nor has he who lets it open his next letter let it write one.
 */
export async function askForSite(
  deeds: Deed[],
  page: URL | null,
  call: ToolCall,
  question: Parameters<ToolCall["ask"]>[0],
): Promise<void> {
  const wasAsked = await call.ask(question);
  // A page that another one has written, as for printing, has none.
  if (!page?.host) return;
  const sites = deeds.map((deed) => `${deed}:${page.host}`);
  for (const site of sites) sitesOf(call.chatId).allowed.add(site);
  // Another run may have added to its sites meanwhile.
  const task = wasAsked && taskOf(call.chatId);
  if (task)
    db.update(tasks)
      .set({ allowedSites: [...new Set([...(task.allowedSites ?? []), ...sites])] })
      .where(eq(tasks.id, task.id))
      .run();
}

/** Looks up no name: already that would tell it to somebody. */
export async function isOwnNetwork(page: URL): Promise<boolean> {
  const host = page.hostname.replace(/^\[|\]$/g, "");
  return (isIP(host) > 0 || privateName.test(host)) && !(await isPublic(page));
}
