/*
 * Shows the parts of the kit that open over the page: menus, tooltips, popovers, dialogs, toasts
 * and command lists. Popups arranges them in four columns, and each section that opens or
 * remembers something keeps that state itself. Most actions only close what was opened or raise a
 * toast, so the samples can be clicked freely. The toast buttons call sonner, which needs a
 * mounted Toaster to draw anything; Gallery renders one next to the page.
 */
import {
  Copy,
  Ellipsis,
  ExternalLink,
  History,
  MessageSquare,
  Pencil,
  Plus,
  SquareDashedMousePointer,
  Trash2,
} from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import { Button } from "../button.tsx";
import { Card } from "../card.tsx";
import { Checkbox } from "../checkbox.tsx";
import { CommandDialog, CommandGroup, CommandItem, CommandList } from "../command-list.tsx";
import { ConfirmDialog } from "../confirm-dialog.tsx";
import { ContextMenu } from "../context-menu.tsx";
import { DeleteItemDialog } from "../delete-item-dialog.tsx";
import { Dialog } from "../dialog.tsx";
import { Field } from "../field.tsx";
import { IconButton } from "../icon-button.tsx";
import {
  Menu,
  MenuCheckItem,
  MenuItem,
  MenuLabel,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  SubMenu,
} from "../menu.tsx";
import { Popover } from "../popover.tsx";
import { TextField } from "../text-field.tsx";
import { Toast } from "../toast.tsx";
import { Tooltip } from "../tooltip.tsx";
import { Column, Group, Sheet } from "./sheet.tsx";

/**
 * Holds no state: the tooltip and popover samples are given only their content and trigger, with
 * no open prop.
 */
export function Popups() {
  // The command list appears twice in the last column, first laid out in a card and then behind a
  // button as a dialog.
  return (
    <Sheet>
      <Column>
        <Menus />
        <Group title="Tooltip">
          <div className="flex gap-2">
            <Tooltip text="Restart App">
              <Button>Restart</Button>
            </Tooltip>
            <IconButton label="Select component" shortcut="mod+shift+c" variant="tool">
              <SquareDashedMousePointer />
            </IconButton>
          </div>
        </Group>
        <Group title="Popover">
          <Popover trigger={<Button>Page size</Button>} title="Page size">
            <Field label="Width">
              <TextField defaultValue="1280" />
            </Field>
            <Checkbox label="Keep the ratio" defaultChecked />
          </Popover>
        </Group>
      </Column>
      <Column>
        <Dialogs />
      </Column>
      <Column>
        <Toasts />
      </Column>
      <Column>
        <Group title="Command list">
          <Card>
            <Commands />
          </Card>
        </Group>
        <CommandsOverWindow />
      </Column>
    </Sheet>
  );
}

/**
 * Opens the same set of items in three ways: from a text button, from an icon button and by a
 * secondary click.
 */
function Menus() {
  // Shared by the three menus, as is effort below. Turn off "Wrap long lines" in one menu and it
  // is off in the other two.
  const [isWrapped, setWrapped] = useState(true);
  // Must equal the value of one of the radio items in the submenu, or none of them is marked.
  const [effort, setEffort] = useState("medium");
  // Built once per render and used in three places. React allows this because an element is only a
  // description; each menu makes its own instances from it. The plain items have no handler, so
  // apart from the check item and the effort radios a pick changes nothing here.
  const items = (
    <>
      <MenuItem icon={<Plus />}>New chat</MenuItem>
      <MenuItem icon={<History />} shortcut="mod+shift+t">
        Reopen closed tab
      </MenuItem>
      <MenuItem icon={<SquareDashedMousePointer />} shortcut="mod+shift+c">
        Select component
      </MenuItem>
      <MenuItem icon={<ExternalLink />} disabled>
        Open in browser
      </MenuItem>
      <SubMenu label="Effort" icon={<MessageSquare />} description="How long the model thinks">
        <MenuLabel>Effort</MenuLabel>
        <MenuRadioGroup value={effort} onValueChange={setEffort}>
          <MenuRadioItem value="low">Low</MenuRadioItem>
          <MenuRadioItem value="medium">Medium</MenuRadioItem>
          <MenuRadioItem value="high">High</MenuRadioItem>
        </MenuRadioGroup>
      </SubMenu>
      <MenuCheckItem checked={isWrapped} onCheckedChange={setWrapped}>
        Wrap long lines
      </MenuCheckItem>
      <MenuSeparator />
      <MenuItem icon={<Trash2 />} danger>
        Clear history
      </MenuItem>
    </>
  );
  // The dashed box is the area that answers the secondary click.
  return (
    <Group title="Menu, context menu">
      <div className="flex items-center gap-2">
        <Menu trigger={<Button>Chat</Button>}>{items}</Menu>
        <Menu
          trigger={
            <IconButton label="More">
              <Ellipsis />
            </IconButton>
          }
        >
          {items}
        </Menu>
        <ContextMenu menu={items}>
          <div className="rounded-2 border border-dashed border-line-2 px-3 py-1 text-2">
            Secondary click
          </div>
        </ContextMenu>
      </div>
    </Group>
  );
}

/**
 * Compares dialogs that this component opens and closes with dialogs left to manage themselves.
 */
function Dialogs() {
  // Needed because the footer buttons have to close the dialog from here. The same setter is
  // passed as onOpenChange, so the dialog can report its own opening and closing too.
  const [isRenaming, setRenaming] = useState(false);
  // Separate from isRenaming, so each dialog opens without touching the other.
  const [isResetting, setResetting] = useState(false);
  // Cancel and Save both just set isRenaming to false; the typed title is not read. "Release
  // notes" gets a trigger but no open prop, so it needs no state here. ConfirmDialog has no
  // trigger, which is why the button before it sets isResetting, and both of its answers set it
  // back, deleting nothing. DeleteItemDialog reports through onDelete, which raises a toast.
  return (
    <Group title="Dialog">
      <div className="flex flex-wrap items-center gap-2">
        <Dialog
          open={isRenaming}
          onOpenChange={setRenaming}
          trigger={
            <Button>
              <Pencil />
              Rename
            </Button>
          }
          title="Rename chat"
          footer={
            <>
              <Button onClick={() => setRenaming(false)}>Cancel</Button>
              <Button variant="ink" onClick={() => setRenaming(false)}>
                Save
              </Button>
            </>
          }
        >
          <Field label="Title">
            <TextField size="lg" defaultValue="Add tide times to front page" />
          </Field>
        </Dialog>
        <Dialog size="lg" trigger={<Button>Release notes</Button>} title="Release notes">
          Without buttons of its own, a dialog gets a close button.
        </Dialog>
        <Button variant="danger-line" onClick={() => setResetting(true)}>
          Reset Everything
        </Button>
        <ConfirmDialog
          isOpen={isResetting}
          title="Reset Everything"
          message="This deletes all apps, chats and settings. It can't be undone."
          confirmText="Reset Everything"
          onConfirm={() => setResetting(false)}
          onCancel={() => setResetting(false)}
        />
        <DeleteItemDialog
          itemName="Release notes in verse"
          itemType="Prompt"
          onDelete={() => toast.success("Prompt deleted")}
        />
      </div>
    </Group>
  );
}

/**
 * Has buttons that raise real toasts, and below them toasts drawn straight into the page so that
 * their looks can be studied without a time limit.
 */
function Toasts() {
  // The error toast goes through toast.custom because it draws the kit's own Toast with a title
  // and a close handler. Sonner passes in the id of that one toast, and dismissing by id leaves
  // the others on screen. The toasts below were never given to sonner, so they have no id, and
  // their close handlers do nothing.
  return (
    <Group title="Toast">
      <div className="mb-4 flex flex-wrap gap-2">
        <Button onClick={() => toast.success("Chat history cleared")}>Success</Button>
        <Button onClick={() => toast.info("Economy mode enabled")}>Information</Button>
        <Button onClick={() => toast.warning("The port is in use.")}>Warning</Button>
        <Button
          onClick={() =>
            toast.custom((id) => (
              <Toast variant="danger" title="Error" onClose={() => toast.dismiss(id)}>
                Could not connect to the harbour gauge.
              </Toast>
            ))
          }
        >
          Error
        </Button>
      </div>
      <div className="grid gap-2">
        <Toast variant="ok" className="w-full">
          Chat history cleared
        </Toast>
        <Toast
          variant="danger"
          title="Error"
          className="w-full"
          onClose={() => {}}
          actions={
            <IconButton size="sm" label="Copy error details">
              <Copy />
            </IconButton>
          }
        >
          <div className="text-small text-2">Could not connect to the harbour gauge.</div>
        </Toast>
        <Toast variant="ask" title="Input Required" className="w-full" onClose={() => {}}>
          <div className="text-small text-2">Port 5173 is in use. Use 5174?</div>
          <div className="mt-2 flex gap-2">
            <Button size="sm" variant="ask">
              Yes
            </Button>
            <Button size="sm">No</Button>
          </div>
        </Toast>
      </div>
    </Group>
  );
}

/**
 * The command list in its plain form, with two headed groups. It is placed in a card by Popups.
 */
function Commands() {
  // Each item has a value besides its visible text, and the two may differ: "Booking form" is the
  // value of the item that reads "Booking form validation". Picking an item does nothing.
  return (
    <CommandList label="Chats" placeholder="Search chats" empty="No results found.">
      <CommandGroup heading="Today">
        <CommandItem
          value="Add tide times to front page"
          icon={<MessageSquare />}
          description="Put today's tide times on the front page, and mark the sessions that fall at high water."
          onSelect={() => {}}
        >
          Add tide times to front page
        </CommandItem>
        <CommandItem value="Booking form" icon={<MessageSquare />} onSelect={() => {}}>
          Booking form validation
        </CommandItem>
      </CommandGroup>
      <CommandGroup heading="Commands">
        <CommandItem value="New chat" icon={<Plus />} shortcut="mod+n" onSelect={() => {}}>
          New chat
        </CommandItem>
      </CommandGroup>
    </CommandList>
  );
}

/**
 * The command list as a dialog, opened by a button.
 */
function CommandsOverWindow() {
  // Closed at first. The button opens it, picking a chat closes it, and the dialog can change it
  // through onOpenChange.
  const [isOpen, setOpen] = useState(false);
  // The chat title serves as key, value and text at once, so two chats with the same title would
  // clash as React keys.
  return (
    <Group title="Command dialog">
      <Button onClick={() => setOpen(true)}>Search chats</Button>
      <CommandDialog
        label="Search chats"
        placeholder="Search chats"
        empty="No results found."
        open={isOpen}
        onOpenChange={setOpen}
      >
        {["Add tide times to front page", "Booking form validation"].map((chat) => (
          <CommandItem key={chat} value={chat} onSelect={() => setOpen(false)}>
            {chat}
          </CommandItem>
        ))}
      </CommandDialog>
    </Group>
  );
}
