import { z } from "zod";
import { chatTurnLimits, componentUseShape } from "../chat-turns/request.ts";
import type { RecordingAuthSetup } from "../recorder/records.ts";

// The window messages between the preview panel and the scripts in the previewed page. The page
// runs the user's app, so the panel parses whatever it receives. The scripts import only the types.

/** An element's box in the page's viewport, in CSS pixels. */
const componentBox = z.object({
  top: z.number(),
  left: z.number(),
  width: z.number(),
  height: z.number(),
});
export type ComponentBox = z.infer<typeof componentBox>;

const css = z.string().optional();
const sides = z.object({ top: css, right: css, bottom: css, left: css }).optional();

/** Complete when the page reports them; a change holds only what is to be set. */
const componentStyles = z.object({
  margin: sides,
  padding: sides,
  border: z.object({ width: css, radius: css, color: css }).optional(),
  backgroundColor: css,
  text: z
    .object({ fontSize: css, lineHeight: css, fontWeight: css, fontFamily: css, color: css })
    .optional(),
});
export type ComponentStyles = z.infer<typeof componentStyles>;

/** What a document load did to the browser's history. */
const historyEffect = z.enum(["push", "replace", "traverse"]).catch("replace");
export type HistoryEffect = z.infer<typeof historyEffect>;

// Older apps carry their own copy of the error reporting, so a field of a report may be anything.
const optionalText = z.string().optional().catch(undefined);
const optionalNumber = z.number().optional().catch(undefined);
/** The name stands in the user's next prompt, where no other text of the page may be. */
const componentName = z.string().regex(/^[\p{L}\p{N}_$.:-]{1,100}$/u);
const componentText = z.string().max(chatTurnLimits.componentText);

const message = <const Types extends string[], Fields extends z.ZodRawShape>(
  types: Types,
  fields: Fields,
) => z.object({ type: z.literal(types), ...fields });

const request = {
  method: z.string(),
  url: z.string(),
  requestType: optionalText,
  timestamp: optionalText,
};
const finishedRequest = { ...request, status: optionalNumber, duration: optionalNumber };

/** A field of the page, by what distinguishes it from the others, and what the user has put into it. */
const typedField = z.object({
  name: z.string(),
  value: z.union([z.string(), z.boolean()]),
  hasFocus: z.boolean(),
});
export type TypedField = z.infer<typeof typedField>;

/** What a page that ends sends through the port of "morvint-page-keeps-fields". */
export const typedPageSchema = z.object({
  url: z.string(),
  fields: z.array(typedField),
  scrollY: z.number(),
  /** Whether the page loads itself anew, as to show other entries. */
  goesOn: z.boolean(),
  /** Stands for all that the page shows beside these fields. The next one must show the same to get them. */
  look: optionalNumber,
});
export type TypedPage = z.infer<typeof typedPageSchema>;

/** A list that the app had in the browser's storage, by the time of its copy and its name, and something that it holds. */
const keptList = z.object({
  copy: z.number(),
  name: z.string(),
  example: z.string(),
  /** Whether it still stands there, but only another version of the app shows it. */
  isHidden: z.boolean().optional(),
});

const pageMessageSchema = z.discriminatedUnion("type", [
  message(["pushState", "replaceState"], {
    payload: z.object({ oldUrl: optionalText, newUrl: z.string().min(1) }),
  }),
  message(["velkrin-studio-document-loaded"], {
    payload: z.object({ newUrl: z.string().min(1), historyEffect, status: optionalNumber }),
  }),
  message(["navigation-error"], {
    payload: z.object({
      operation: z.enum(["pushState", "replaceState"]),
      message: z.string(),
      error: z.string(),
      stateAttempted: z.unknown(),
      urlAttempted: optionalText,
    }),
  }),
  message(["window-error", "unhandled-rejection", "iframe-sourcemapped-error"], {
    payload: z.object({
      message: optionalText,
      reason: optionalText,
      stack: optionalText,
      originalSourceType: optionalText,
    }),
  }),
  // The other one is of a server that may look for a file that was moved, until it starts again.
  message(["build-error-report", "morvint-page-needs-restart"], {
    payload: z.object({ message: z.string(), file: z.string(), frame: z.string() }),
  }),
  message(["console-log"], { level: optionalText, args: z.unknown(), timestamp: optionalText }),
  message(["network-request"], request),
  message(["network-response"], { ...finishedRequest, statusText: optionalText }),
  message(["network-error"], { ...finishedRequest, error: optionalText }),
  message(["morvint-page-connects", "morvint-page-keeps-fields"], {
    port: z.instanceof(MessagePort),
  }),
  message(["morvint-page-responds"], {}),
  /** From every page, also of a site to which the app has led. The panel puts in what the browser calls its origin. */
  message(["morvint-page-begins"], { origin: z.string() }),
  message(["morvint-page-takes-updates", "morvint-page-needs-reload"], {}),
  /** What the app had there before its code was changed, and may not show any more; and all that it has ever had. */
  message(["morvint-page-lacks-entries", "morvint-page-has-copies"], { copies: z.array(keptList) }),
  message(["velkrin-studio-component-selector-initialized"], {}),
  message(["velkrin-studio-select-component-shortcut"], {}),
  message(["velkrin-studio-component-selected"], {
    component: z.object({
      id: componentText,
      name: componentName.optional(),
      runtimeId: componentText.optional(),
      ...componentUseShape,
    }),
    coordinates: componentBox.optional(),
  }),
  message(["velkrin-studio-component-deselected"], { componentId: componentText }),
  /** Null while the component is not in the page. */
  message(["velkrin-studio-component-coordinates-updated"], {
    coordinates: componentBox.nullable(),
  }),
  message(["velkrin-studio-component-styles"], { data: componentStyles }),
  message(["velkrin-studio-text-updated", "velkrin-studio-text-finalized"], {
    componentId: componentText,
    text: z.string(),
  }),
  message(["velkrin-studio-text-content-response"], {
    componentId: componentText,
    text: z.string().nullable(),
    isEditing: z.boolean(),
  }),
  message(["velkrin-studio-image-load-error"], { elementId: optionalText, src: optionalText }),
  message(["velkrin-studio-screenshot-response"], {
    requestId: z.string(),
    success: z.boolean().catch(false),
    dataUrl: optionalText,
    viewTop: optionalNumber,
    error: optionalText,
  }),
  message(["velkrin-studio-recorder-initialized"], {}),
  message(["velkrin-studio-recorder-action"], { action: z.unknown() }),
  message(["velkrin-studio-recorder-flushed"], { requestId: z.string() }),
  message(["velkrin-studio-auth-bootstrap-ready"], { pendingNonce: z.string().nullish() }),
  message(["velkrin-studio-auth-ready"], {
    ok: z.boolean().catch(false),
    error: optionalText,
    path: optionalText,
    nonce: z.string().nullable(),
  }),
]);

/** From the page to the panel. */
export type PageMessage = z.infer<typeof pageMessageSchema>;

/** Returns null for data that is no page message. */
export function parsePageMessage(data: unknown): PageMessage | null {
  return pageMessageSchema.safeParse(data).data ?? null;
}

/** `runtimeId` tells apart the elements that one line of source renders. */
export interface ElementTarget {
  elementId: string;
  runtimeId?: string;
}

interface TextTarget {
  componentId: string;
  runtimeId?: string;
}

/** The page takes these only with the token of its preview proxy. */
export type RecorderCommand =
  | { type: "activate-velkrin-studio-recorder" }
  | { type: "deactivate-velkrin-studio-recorder" }
  | { type: "flush-velkrin-studio-recorder"; requestId: string }
  | { type: "velkrin-studio-auth-login"; auth: RecordingAuthSetup; nonce: string };

/** An undo, a restore or a discard has taken back the code that came since then, or a redo has brought it again. */
export const codeReturnSchema = z.object({
  since: z.number(),
  isRedo: z.boolean(),
  /** The user only looks at that code, and it changes none of his entries. */
  isLook: z.boolean().optional(),
  /** Of a restore: git's names of all files that it has replaced, and of those that it has brought. */
  leaves: z.string().optional(),
  brings: z.string().optional(),
  /** When its files began to return. */
  at: z.number(),
});
export type CodeReturn = z.infer<typeof codeReturnSchema>;

/** From the panel to the page. */
export type PanelMessage =
  | { type: "navigate"; payload: { url?: string; direction?: "backward" | "forward" } }
  | { type: "morvint-does-page-respond" }
  | ({ type: "morvint-code-went-back" } & CodeReturn)
  | { type: "morvint-user-knows-losses" }
  | { type: "morvint-keep-entries" }
  | { type: "morvint-list-copies" }
  | { type: "morvint-bring-copy-back"; copy: number; name: string }
  | ({ type: "morvint-fill-fields" } & Omit<TypedPage, "url" | "goesOn">)
  | { type: "activate-velkrin-studio-component-selector" }
  | { type: "deactivate-velkrin-studio-component-selector" }
  | { type: "clear-velkrin-studio-component-overlays" }
  | { type: "restore-velkrin-studio-component-overlays"; componentIds: string[] }
  | { type: "remove-velkrin-studio-component-overlay"; componentId: string }
  | { type: "update-velkrin-studio-overlay-positions" }
  | { type: "update-component-coordinates"; coordinates: ComponentBox }
  | { type: "get-velkrin-studio-component-styles"; data: ElementTarget }
  | {
      type: "modify-velkrin-studio-component-styles";
      data: ElementTarget & { styles: ComponentStyles };
    }
  | { type: "modify-velkrin-studio-image-src"; data: ElementTarget & { src: string } }
  | {
      type: "enable-velkrin-studio-text-editing";
      /** The text is one that was typed before the page was loaded anew. */
      data: TextTarget & { text?: string };
    }
  | { type: "disable-velkrin-studio-text-editing"; data: TextTarget }
  | { type: "get-velkrin-studio-text-content"; data: TextTarget }
  | { type: "cleanup-all-text-editing" }
  | { type: "velkrin-studio-take-screenshot"; requestId: string };

/** The members of a union of messages that can have the given type. */
export type MessageOfType<Message, Type> = Message & { type: Type };

/** A handler for each type of message that the receiver knows. */
export type MessageHandlers<Message extends { type: string }> = {
  [Type in Message["type"]]?: (message: MessageOfType<Message, Type>) => void;
};
