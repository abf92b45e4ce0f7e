import { AlertDialog as BaseAlertDialog } from "@base-ui/react/alert-dialog";
import { Dialog as BaseDialog } from "@base-ui/react/dialog";
import { X } from "lucide-react";
import {
  type ReactElement,
  type ReactNode,
  type RefObject,
  type SyntheticEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { cn } from "./cn.ts";
import { IconButton } from "./icon-button.tsx";
import { useKitTexts } from "./texts.ts";
import { isInToast, keepToastsAbove } from "./toast.tsx";

const fade = "transition-opacity data-ending-style:opacity-0 data-starting-style:opacity-0";
export const dialogBackdrop = `fixed inset-0 bg-scrim ${fade}`;
export const dialogPopup = `flex w-full flex-col rounded-3 border border-line-2 bg-raised shadow-dialog outline-none ${fade}`;

const widths = { md: "max-w-lg", lg: "max-w-xl", xl: "max-w-2xl" };

export interface DialogProps {
  open?: boolean;
  /** Receives Escape, a click outside while no text was typed, and whatever else closes or opens it. */
  onOpenChange?: (open: boolean) => void;
  /** The button that opens it, where the screen keeps no `open` of its own. */
  trigger?: ReactElement;
  title: ReactNode;
  description?: ReactNode;
  /** The buttons, cancel first. Without them the dialog gets a close button. */
  footer?: ReactNode;
  size?: keyof typeof widths;
  /** The user has to answer: a click outside does nothing. */
  alert?: boolean;
  /** Takes the focus instead of the first control. */
  initialFocus?: RefObject<HTMLElement | null>;
  /** For the dialog itself. */
  className?: string;
  "data-testid"?: string;
  children?: ReactNode;
}

/** The second click of a double click that has opened a dialog meets the ground behind it. */
export const isSecondClick = ({ reason, event }: BaseDialog.Root.ChangeEventDetails): boolean =>
  reason === "outside-press" && event.detail > 1;

/** Until it first opens it costs nothing: a window holds dozens of dialogs, and most never do. */
export function Dialog({ open, ...props }: DialogProps) {
  const [isInUse, setInUse] = useState(open === undefined || props.trigger !== undefined);
  useLayoutEffect(() => {
    // oxlint-disable-next-line react/set-state-in-effect -- mounted open, it would not fade in
    if (open) setInUse(true);
  }, [open]);
  return (isInUse || open) && <UsedDialog open={isInUse && open} {...props} />;
}

function UsedDialog({
  open,
  onOpenChange,
  trigger,
  title,
  description,
  footer,
  size = "md",
  alert = false,
  initialFocus,
  className,
  children,
  ...props
}: DialogProps) {
  const Root = alert ? BaseAlertDialog.Root : BaseDialog.Root;
  const Trigger = alert ? BaseAlertDialog.Trigger : BaseDialog.Trigger;
  const returnFocus = useReturnFocus(open);
  const singlePress = useSinglePress(open);
  const typedFields = useRef(new Set<HTMLInputElement>());
  // A stray click must not cost a long text.
  const holdsTypedText = () =>
    [...typedFields.current].some((field) => field.isConnected && field.value !== "");
  return (
    <Root
      open={open}
      onOpenChange={(next, details) => {
        const isStray =
          isSecondClick(details) || (details.reason === "outside-press" && holdsTypedText());
        if (isStray || isInToast(details.event.target)) details.cancel();
        else onOpenChange?.(next);
      }}
    >
      {trigger && <Trigger render={trigger} />}
      <BaseDialog.Portal>
        <BaseDialog.Backdrop className={dialogBackdrop} />
        <BaseDialog.Viewport className="fixed inset-0 flex items-center justify-center p-4">
          <BaseDialog.Popup
            initialFocus={initialFocus}
            {...returnFocus}
            {...singlePress}
            onInput={({ target }) => {
              const field = target as HTMLInputElement;
              if (field.matches(":read-write:not([type=search])")) typedFields.current.add(field);
            }}
            className={cn(dialogPopup, "relative max-h-full", widths[size], className)}
            {...props}
          >
            <header className={cn("flex flex-col gap-1 p-4 pb-2", !footer && "pr-12")}>
              <BaseDialog.Title className="text-title wrap-anywhere">{title}</BaseDialog.Title>
              {description && (
                <BaseDialog.Description className="wrap-anywhere text-2">
                  {description}
                </BaseDialog.Description>
              )}
            </header>
            <div
              className={cn(
                "min-h-0 flex-1 overflow-y-auto pr-2 pl-4 [scrollbar-gutter:stable]",
                children ? "pt-1 pb-4" : "pb-2",
              )}
            >
              {children}
            </div>
            {footer ? (
              <footer
                ref={keepToastsAbove}
                className="flex flex-wrap justify-end gap-2 border-t px-4 py-3"
              >
                {footer}
              </footer>
            ) : (
              // Last, so that the first focus goes to the content.
              <CloseButton />
            )}
          </BaseDialog.Popup>
        </BaseDialog.Viewport>
      </BaseDialog.Portal>
    </Root>
  );
}

/**
 * The library looks for the opener only once the content is there. A field with `autoFocus` has
 * taken the focus by then, so the opener is noted here, before the content is rendered.
 */
export function useReturnFocus(isOpen = false) {
  const id = useId();
  const [last, setLast] = useState({ isOpen: false, ...nobody });
  if (last.isOpen !== isOpen) setLast({ ...last, isOpen, ...(isOpen && readFocus()) });

  const finalFocus = () => {
    const { activeElement, body } = document;
    const hasMovedOn = activeElement !== body && !activeElement?.closest(`[id="${id}"]`);
    if (hasMovedOn) return false;
    const { opener, caret } = last;
    if (!(opener instanceof HTMLElement) || opener === body || !opener.isConnected) return true;
    // An editor would begin at its start again.
    if (caret && opener.contains(caret.startContainer))
      opener.addEventListener(
        "focus",
        () => {
          getSelection()?.removeAllRanges();
          getSelection()?.addRange(caret);
        },
        { once: true },
      );
    return opener;
  };
  return { id, finalFocus };
}

const nobody = { opener: null as Element | null, caret: null as Range | null };

function readFocus(): typeof nobody {
  const { activeElement: opener } = document;
  const selection = getSelection();
  const isEditor = opener instanceof HTMLElement && opener.isContentEditable;
  const caret = isEditor && selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null;
  return { opener, caret };
}

/**
 * A second press must not answer again while the first is taken up, or the dialog fades out: it would
 * make a second card, or launch a second mission. A form that holds something else by then is a new
 * answer, of somebody who types fast.
 */
function useSinglePress(isOpen = true) {
  const takenUp = useRef<string>(null);
  const ignore = (event: SyntheticEvent) => {
    event.preventDefault();
    event.stopPropagation();
  };
  return {
    onClickCapture: (event: SyntheticEvent) => {
      if (!isOpen) ignore(event);
    },
    onSubmitCapture: (event: SyntheticEvent) => {
      if (!isOpen || takenUp.current === answerIn(event.target)) ignore(event);
    },
    // After the form's own handler: what that has started shows by the time that the timer ends.
    onSubmit: (event: SyntheticEvent) => {
      takenUp.current = answerIn(event.target);
      setTimeout(() => (takenUp.current = null));
    },
  };
}

const answerIn = (form: EventTarget) =>
  JSON.stringify(
    [...(form as HTMLFormElement).elements].map((field) => "value" in field && field.value),
  );

function CloseButton() {
  const texts = useKitTexts();
  return (
    <BaseDialog.Close
      render={
        <IconButton size="sm" label={texts.close} className="absolute top-4 right-4">
          <X />
        </IconButton>
      }
    />
  );
}
