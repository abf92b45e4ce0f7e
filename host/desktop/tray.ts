/*
 * Offers an icon and its menu to a Linux panel over the session bus. `createTray` scales the
 * pictures, connects, serves a bus name and only then registers that name with the panel's
 * watcher, again whenever the watcher has a new owner. Calls go to the item's service first and to
 * the menu if that returns null. Failures of the bus or the first registration give null, but a
 * picture that cannot be read rejects.
 */
import sharp from "sharp";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { type BusService, type BusValue, SessionBus } from "./session-bus.ts";
import { type System, thisSystem } from "./system.ts";
import { menuPath, TrayMenu } from "./tray-menu.ts";
import type { Shell, Tray } from "./types.ts";

const log = createLogger("tray");

const watcher = "org.kde.StatusNotifierWatcher";
const iconSizes = [24, 48];

type Properties = Record<string, [signature: string, value: BusValue]>;

/** Puts an icon into the panel of a Linux desktop; returns null where no panel takes it. */
export async function createTray(
  { icon, tooltip, onClick }: Parameters<Shell["createTray"]>[0],
  { platform, env }: Pick<System, "platform" | "env"> = thisSystem,
): Promise<Tray | null> {
  if (platform !== "linux") return null;
  const pictures = await Promise.all(iconSizes.map((size) => pictureOf(icon, size)));
  const bus = await SessionBus.connect(env).catch(() => null);
  if (!bus) return null;

  const menu = new TrayMenu((signal) => bus.emit(signal));
  const item = itemService(
    {
      Category: ["s", "ApplicationStatus"],
      Id: ["s", "morvint-studio"],
      Title: ["s", tooltip],
      Status: ["s", "Active"],
      IconName: ["s", ""],
      IconPixmap: ["a(iiay)", pictures],
      ToolTip: ["(sa(iiay)ss)", ["", [], tooltip, ""]],
      ItemIsMenu: ["b", false],
      Menu: ["o", menuPath],
    },
    onClick,
  );
  // The process id keeps the names of two running instances apart.
  const name = `org.kde.StatusNotifierItem-${process.pid}-1`;
  const register = () =>
    bus.call({
      destination: watcher,
      path: "/StatusNotifierWatcher",
      interface: watcher,
      member: "RegisterStatusNotifierItem",
      signature: "s",
      body: [name],
    });
  try {
    // Comes before `register`, since a panel may call back as soon as it knows the name.
    await bus.serve(name, (call) => item(call) ?? menu.answer(call));
    await register();
    await onPanelRestart(bus, () => {
      // The caller already holds the tray by now, so a failure can only be logged.
      register().catch((error: unknown) => log.warn("The tray icon is gone:", errorMessage(error)));
    });
  } catch (error) {
    log.info("The desktop has no place for a tray icon:", errorMessage(error));
    bus.close();
    return null;
  }
  return { setMenu: (items) => menu.set(items), destroy: () => bus.close() };
}

/** Width, height and the pixels, each as alpha, red, green and blue. */
async function pictureOf(icon: Buffer, size: number): Promise<BusValue> {
  const pixels = await sharp(icon)
    .resize(size, size, { fit: "contain", background: "transparent" })
    .ensureAlpha()
    .raw()
    .toBuffer();
  // Moves alpha from the last byte to the first: ff0000ff, opaque red, becomes 00ff0000 by the
  // shift and ffff0000 with its alpha. The final `>>> 0` makes the number unsigned;
  // `writeUInt32BE` throws on a negative one.
  for (let at = 0; at < pixels.length; at += 4)
    pixels.writeUInt32BE(((pixels.readUInt32BE(at) >>> 8) | (pixels[at + 3]! << 24)) >>> 0, at);
  return [size, size, pixels];
}

function itemService(properties: Properties, onClick: () => void): BusService {
  return ({ interface: called, member, body = [] }) => {
    if (called === "org.kde.StatusNotifierItem" && member === "Activate") {
      onClick();
      return ["", []];
    }
    if (called !== "org.freedesktop.DBus.Properties") return null;
    if (member === "GetAll") return ["a{sv}", [Object.entries(properties)]];
    // `Get` names the interface first and the property second; only the second is looked at. An
    // unknown property gives null, which passes the call on to the menu.
    const property = member === "Get" && properties[body[1] as string];
    return property ? ["v", [property]] : null;
  };
}

/** A panel that starts again has forgotten its icons. */
async function onPanelRestart(bus: SessionBus, listener: () => void): Promise<void> {
  const name = "org.freedesktop.DBus";
  const signal = { path: "/org/freedesktop/DBus", interface: name, member: "NameOwnerChanged" };
  // The arguments are the name, its old owner and its new one. A panel that quits leaves the name
  // without an owner, so only its return calls the listener.
  await bus.listen(signal, ([changed, , owner]) => {
    if (changed === watcher && owner !== "") listener();
  });
}
