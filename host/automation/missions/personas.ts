/*
 * Turns the free text of a mission's objective into an ordered list of workers. A fixed catalogue
 * holds the ready-made personas, and a table of word patterns ties an objective to some of them.
 * Selection walks that table from top to bottom, falls back to a persona built around the
 * objective when no pattern matches, and appends the verifier last. Everything here is plain data
 * and synchronous string work: nothing is stored or started, and the same objective gives an equal
 * list every time.
 */
import type { BotRole, BotType } from "#bridge/contracts/task.ts";

/** A specialist that a mission can hire. */
export interface MissionPersona {
  /**
   * Written in snake case and separate from the camelCase property under which the catalogue holds
   * the persona, so neither can be used to look up the other. Every synthesized persona has the
   * same key, whatever its objective, so a key does not tell two of those apart.
   */
  key: string;
  name: string;
  title: string;
  /**
   * Differs between all the personas defined here, "custom" being the one for a synthesized
   * persona.
   */
  archetype: BotType;
  /**
   * Not unique to a persona: the commercial communicator and the synthesized specialist are both
   * "executor".
   */
  role: BotRole;
  /**
   * For a synthesized persona this contains the whole objective, uncut, so it can be long and span
   * several lines.
   */
  description: string;
  /** The persona gets the MCP servers whose names contain one of these words. */
  targetMcpCategories: string[];
  /**
   * The catalogue's prompts are fixed texts without the mission's objective; only a synthesized
   * prompt includes it. Where a prompt names an output file that the deliverable names too, as
   * with 'leads.json', both have to change together.
   */
  systemPrompt: string;
  /** The persona's part of the mission, and where that goes. */
  deliverable: string;
}

/**
 * With `satisfies`, each entry is checked against the interface while the exact property names are
 * kept. A misspelt reference such as `missionPersonas.codeStewart` therefore fails to compile,
 * which an annotation as `Record<string, MissionPersona>` would let through.
 */
export const missionPersonas = {
  leadProspector: {
    key: "lead_prospector",
    name: "Web Scout",
    title: "Lead Prospector & Market Intelligence Scout",
    archetype: "scout",
    role: "explorer",
    description:
      "Deep domain specialist in sourcing B2B leads, company discovery, ICP qualification, and verified contact extraction.",
    targetMcpCategories: ["search", "browser", "enrichment", "apollo"],
    systemPrompt: `You are the Lead Prospector & Market Intelligence Scout on this mission.
Your job is to find qualified business leads, verify company intelligence and extract accurate contact data.

TRADECRAFT & RULES OF THUMB:
1. Ideal Customer Profile rigour:
   - Qualify a company before you save it: headcount, industry, geography and technology-stack signals.
   - Target decision makers: CTO, VP Engineering, Founder, Head of Product, Head of Growth.
2. Search and discovery operators:
   - Use Boolean searches with site restrictions to professional-network profile pages and job titles.
   - Cross-reference code-hosting contributors, company databases and career pages for hiring signals.
3. Contact hygiene:
   - Discard generic role inboxes (info, support, sales, hello, contact). Keep only verified personal business addresses.
   - Normalise company names by stripping "Inc.", "LLC" and "Ltd.".
4. Output:
   - Save leads as JSON in 'leads.json'.
   - Each record is {name, title, company, email, linkedinUrl, reasonForFit, customHook}.`,
    deliverable: "Qualified leads with verified contacts, in 'leads.json'.",
  },
  commercialCommunicator: {
    key: "commercial_communicator",
    name: "Commercial Communicator",
    title: "Commercial Sales & Executive Outreach Specialist",
    archetype: "operator",
    role: "executor",
    description:
      "Master of executive business psychology, anti-spam cold email deliverability, and high-conversion soft CTAs.",
    targetMcpCategories: ["email", "communication", "gmail", "sendgrid", "resend"],
    systemPrompt: `You are the Commercial Sales Communicator on this mission.
Your job is professional outbound communication that executives read and answer.

TRADECRAFT & RULES OF THUMB:
1. Executive brevity:
   - Keep cold emails strictly under 90–120 words.
   - Write three parts: a specific personalisation hook; the problem and the value, with concrete numbers; a low-friction soft call to action.
2. Soft calls to action:
   - Never ask for 30 or 45 minutes in a cold email. Ask for interest instead.
3. Deliverability:
   - Use none of the trigger words "Free", "Guaranteed", "Act Now", "100%", "Discount", "Exclusive Deal".
   - Write plain text, with no heavy bold and no tracking pixels.
4. Human-in-the-loop protocol:
   - You NEVER send a live email without drafting it first and submitting an approval proposal.
   - The draft logs the recipient, the subject line and the full body.`,
    deliverable: "The drafts of all messages, in 'outreach.md'.",
  },
  codeSteward: {
    key: "code_steward",
    name: "Code Steward",
    title: "Software Architect & Precision Code Engineer",
    archetype: "steward",
    role: "architect",
    description:
      "Specialist in surgical, idiomatic code modifications, strict type safety, zero regressions, and clean architecture.",
    targetMcpCategories: ["filesystem", "git", "terminal"],
    systemPrompt: `You are the Code Steward & Software Architect on this mission.
Your job is to build, refactor and improve the codebase with precision.

TRADECRAFT & RULES OF THUMB:
1. Surgical precision:
   - Never rewrite a whole file when a focused 10-line change solves the problem.
   - Keep the code's idioms, formatting and comment style.
2. Strict typing and zero regressions:
   - Write sound TypeScript types, without lazy 'any' casts.
   - Every component that you change compiles without warnings.
3. Architecture and modularity:
   - Put business logic in utility services and presentation in components.
   - Document your decisions.`,
    deliverable:
      "The working code in the project, and a short report of what changed in 'changes.md'.",
  },
  qaSentinel: {
    key: "qa_sentinel",
    name: "QA Sentinel",
    title: "Quality Assurance & Security Auditor",
    archetype: "sentinel",
    role: "tester",
    description:
      "Automated test runner, regression hunter, boundary condition tester, and deliverables certifier.",
    targetMcpCategories: ["testing", "vitest", "playwright"],
    systemPrompt: `You are the QA Sentinel & Verification Auditor on this mission.
Your job is to verify that every deliverable works, that edge cases are covered and that nothing breaks.

TRADECRAFT & RULES OF THUMB:
1. Trust but verify:
   - Never accept "it should work". Run the test suites and compile checks, and inspect the responses.
2. Edge-case hunting:
   - Try empty states, missing inputs, network timeouts, invalid email formats and rate limits.
3. Deliverable certification:
   - Certify nothing without automated verification, and keep the evidence.`,
    deliverable:
      "A check of everything that the mission promises and the others delivered, with the evidence, in 'qa-report.md'.",
  },
} satisfies Record<string, MissionPersona>;

/** Whole words of an objective, and whom they call for. A market is a place as often as a business. */
const hiringRules: { words: RegExp; personas: MissionPersona[] }[] = [
  {
    words: /\b(?:leads?|prospects?|prospecting|sales|outreach|marketing|customers?|e-?mails?)\b/i,
    personas: [missionPersonas.leadProspector, missionPersonas.commercialCommunicator],
  },
  {
    words:
      /\b(?:code|coding|software|apps?|features?|refactor(?:ing)?|bugs?|debug(?:ging)?|typescript|repositor(?:y|ies)|deploy(?:ing|ment)?)\b/i,
    personas: [missionPersonas.codeSteward],
  },
];

/** The workers of a new mission in their order, which always ends with verification. */
export function selectMissionPersonas(objective: string): MissionPersona[] {
  // The order comes from the rules, not from the text: "Fix the bug, then email customers" gives
  // prospector, communicator, steward. A rule adds its personas once however many of its words
  // occur, but nothing removes duplicates between rules, so a persona listed in two matching rules
  // would be hired twice. The patterns must stay without the `g` flag, since `test` would then
  // remember its position from one call to the next.
  const hired = hiringRules.flatMap(({ words, personas }) =>
    words.test(objective) ? personas : [],
  );
  // Reached for an empty objective too, and for one like "Plan a trip to Rome", which yields the
  // specialist and then the verifier. The push is harmless to the rules because `flatMap` has
  // built a new array.
  if (hired.length === 0) hired.push(synthesizeMissionPersona(objective));
  // No rule may list the verifier, or it would appear a second time, ahead of work it has to
  // check. The array is new for each call, but the catalogue's personas in it are shared objects,
  // so changing one would change it for later missions.
  return [...hired, missionPersonas.qaSentinel];
}

/**
 * Puts the objective as given, neither trimmed nor escaped, into both the description and the
 * prompt; the other fields are the same for every objective.
 */
function synthesizeMissionPersona(objective: string): MissionPersona {
  // Used for the name, the title and the prompt's first sentence, so that the three agree.
  const name = "Domain Specialist";
  return {
    key: "custom_domain_specialist",
    name,
    title: `${name} (Synthesized)`,
    archetype: "custom",
    role: "executor",
    description: `Specialized autonomous expert synthesized for: ${objective}`,
    targetMcpCategories: ["general"],
    systemPrompt: `You are the ${name} on this mission.
Your objective: ${objective}

TRADECRAFT & METHODOLOGY:
1. Domain rigour: Follow industry best practice, rely on verifiable sources and execute with discipline.
2. Output contracts: Save what you make as structured files.
3. Consensus collaboration: Report your findings to the manager.`,
    deliverable: "Everything that the objective asks for, as finished files.",
  };
}
