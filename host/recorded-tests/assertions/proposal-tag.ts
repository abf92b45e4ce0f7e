import { decodeXmlAttribute, decodeXmlText } from "#bridge/shared/escaping.ts";
import {
  type AssertionProposalPayload,
  parseAssertionPayload,
} from "#bridge/shared/recorder/records.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";

export interface AssertionProposal {
  proposalId: string;
  /** Only while a turn waits for the user's decision. */
  requestId?: string | undefined;
  status: "proposed" | "approved" | "discarded";
  payload: AssertionProposalPayload;
}

export function buildAssertionTag({ proposalId, requestId, status, payload }: AssertionProposal) {
  const attributes = {
    "proposal-id": proposalId,
    "request-id": requestId,
    status,
    "spec-path": payload.specPath ?? "",
    state: "finished",
  };
  const body = `\n${JSON.stringify(payload, null, 2)}\n`;
  return formatResponseTag("test-assertions", attributes, body);
}

/** Neither the attributes nor the body hold a "<", so a tag that prose mentions is not matched. */
const tagPattern =
  /<velkrin-studio-test-assertions\b([^<>]*)>([^<]*)<\/velkrin-studio-test-assertions>/g;

export interface FoundAssertionTag extends Omit<AssertionProposal, "payload"> {
  /** Undefined when the body is corrupted. */
  payload: AssertionProposalPayload | undefined;
  /** The content with another tag in the place of this one. */
  replacedBy(tag: string): string;
}

export function findAssertionTag(
  content: string,
  proposalId: string,
): FoundAssertionTag | undefined {
  for (const { 0: tag, 1: attributes = "", 2: body = "", index } of content.matchAll(tagPattern)) {
    const read = (name: string) => {
      const value = new RegExp(`\\s${name}="([^"]*)"`).exec(attributes)?.[1];
      return value && decodeXmlAttribute(value);
    };
    if (read("proposal-id") !== proposalId) continue;
    const status = read("status");
    return {
      proposalId,
      requestId: read("request-id"),
      status: status === "approved" || status === "discarded" ? status : "proposed",
      payload: parseAssertionPayload(decodeXmlText(body)),
      replacedBy: (other) => content.slice(0, index) + other + content.slice(index + tag.length),
    };
  }
  return undefined;
}
