import { atom } from "jotai";

export type DatabaseProvider = "supabase" | "neon";

/** By user-input request: the provider that the user chose for the integration it asks for. */
export const integrationProviderChoiceAtom = atom<ReadonlyMap<string, DatabaseProvider>>(new Map());
