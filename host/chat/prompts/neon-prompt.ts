/*
 * Composes the Neon part of a prompt from a core text, the guides and a text for the framework.
 * `guideText` cuts the guides to the framework before they go into the core. For Next.js, and for
 * Vite with Nitro, a section for that stack follows, and one on email verification if that is
 * enabled.
 */
import type { AppFrameworkType } from "#host/apps/framework.ts";
import { guideText } from "./guides.ts";
import { joinSections, promptText } from "./text.ts";

export interface NeonPromptOptions {
  clientTemplate: string;
  framework: AppFrameworkType | null;
  nextjsMajorVersion: number | null;
  emailVerificationEnabled: boolean;
  /** The agent reads the guides through a tool; the other modes get their texts. */
  isLocalAgentMode: boolean;
}

export function composeNeonPrompt(options: NeonPromptOptions): string {
  const {
    framework,
    nextjsMajorVersion,
    emailVerificationEnabled,
    isLocalAgentMode: agent,
  } = options;
  const verificationGuide =
    emailVerificationEnabled && guideText("add-email-verification", framework);
  const core = promptText("database/neon", {
    agent,
    CLIENT_TEMPLATE: options.clientTemplate.trim(),
    EMAIL_VERIFICATION_HINT: emailVerificationEnabled
      ? promptText("database/neon-verification-hint")
      : "",
    GUIDES: joinSections(
      guideText("add-authentication", framework),
      verificationGuide,
      guideText("add-password-reset", framework),
    ),
  });
  // Plain Vite and an unknown framework end here, without the separate section on email
  // verification.
  if (framework !== "nextjs" && framework !== "vite-nitro") {
    return joinSections(core, promptText("database/neon-generic"));
  }
  // An unknown Next.js version counts as a recent one: `null` and 16 turn `supportsProxyFile` on,
  // 15 turns it off.
  return joinSections(
    core,
    promptText(`database/neon-${framework}`, {
      agent,
      readsVerificationGuide: agent && emailVerificationEnabled,
      supportsProxyFile: nextjsMajorVersion === null || nextjsMajorVersion >= 16,
    }),
    verificationGuide &&
      promptText("database/neon-email-verification", { agent, GUIDE: verificationGuide }),
  );
}
