import { atom } from "jotai";
import { SettingsSectionId } from "./sections.ts";

/** The section that the settings page shows. */
export const activeSettingsSectionAtom = atom<SettingsSectionId>(SettingsSectionId.general);
