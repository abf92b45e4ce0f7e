import { atom } from "jotai";
import { SettingsSectionId } from "./setting-ids.ts";

/** The section that the settings page shows. */
export const activeSettingsSectionAtom = atom<SettingsSectionId>(SettingsSectionId.general);
