import type { TextInAllLanguages } from "#bridge/shared/settings-record.ts";
import type { en } from "./en/index.ts";

type English = typeof en;
export type Namespace = keyof English;

/** A language's texts for one English tree. */
export type Translation<Tree> = {
  [Name in keyof Tree]: Tree[Name] extends string ? string : Translation<Tree[Name]>;
};

/** A counted text is stored as `name_one` and `name_other`, and asked for as `name`. */
type WithoutPlural<Name> = Name extends `${infer Base}_one` | `${infer Base}_other` ? Base : Name;

type KeysOf<Tree, Path extends string = ""> = {
  [Name in keyof Tree & string]: Tree[Name] extends string
    ? `${Path}${WithoutPlural<Name>}`
    : KeysOf<Tree[Name], `${Path}${Name}.`>;
}[keyof Tree & string];

type PrefixedKey = { [Name in Namespace]: `${Name}:${KeysOf<English[Name]>}` }[Namespace];

/** Keys of the namespace itself stand alone, those of every other one after `namespace:`. */
type TextKey<Own extends Namespace> = KeysOf<English[Own]> | PrefixedKey;

type TextAt<Tree, Key> = Key extends keyof Tree
  ? Tree[Key]
  : Key extends `${infer Group extends keyof Tree & string}.${infer Rest}`
    ? TextAt<Tree[Group], Rest>
    : Key extends string
      ? Tree[`${Key}_other` & keyof Tree]
      : never;

/** `{{size, number}}` takes the value `size` and writes it as a number of the shown language. */
type Placeholder<Text> = Text extends `${string}{{${infer Inner}}}${infer Rest}`
  ? (Inner extends `${infer Name},${string}` ? Name : Inner) | Placeholder<Rest>
  : never;

type PlaceholderOf<
  Own extends Namespace,
  Key,
> = Key extends `${infer Name extends Namespace}:${infer Path}`
  ? Placeholder<TextAt<English[Name], Path>>
  : Placeholder<TextAt<English[Own], Key>>;

type Value<Name> = Name extends "count" ? number : string | number | Phrase;

type ValuesOf<Own extends Namespace, Key> = [PlaceholderOf<Own, Key>] extends [never]
  ? [values?: Record<string, string | number>]
  : [values: { [Name in PlaceholderOf<Own, Key>]: Value<Name> }];

/** A text that was chosen where no view is rendered. As a string it reads in the language of the moment. */
export interface Phrase {
  readonly key: string;
  /** In place of a key, for what is the same in every language, or brings its own translations. */
  readonly text?: string | TextInAllLanguages;
  readonly values?: PhraseValues;
  toString: () => string;
}

export type PhraseValues = Record<string, string | number | Phrase>;

export type ChoosePhrase = <Key extends PrefixedKey>(
  key: Key,
  ...values: ValuesOf<"common", Key>
) => Phrase;

export interface Translate<Own extends Namespace = "common"> {
  (phrase: Phrase): string;
  /** Shows the English text given here where the catalog has none. */
  (key: string, defaultText: string): string;
  /** Every placeholder of the text needs its value; `count` also selects the plural form. */
  <Key extends TextKey<Own>>(key: Key, ...values: ValuesOf<Own, Key>): string;
}
