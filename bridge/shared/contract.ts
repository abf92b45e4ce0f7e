import type { z } from "zod";
import type { QueryInvalidationScope } from "./invalidation-scopes.ts";

type Schema = z.ZodType;

/** One request of a window and its reply. */
export interface IpcContract<I extends Schema = Schema, O extends Schema = Schema> {
  channel: string;
  input: I;
  output: O;
  /** What the windows have to fetch again after a success. */
  invalidates?(input: z.output<I>, result: z.input<O>): QueryInvalidationScope[];
  /** The part of `invalidates` that the calling window brings up to date by itself. */
  originHandles?(input: z.output<I>, result: z.input<O>): QueryInvalidationScope[];
}

/** A push from the host to windows. */
export interface IpcEventContract<P extends Schema = Schema> {
  channel: string;
  payload: P;
}

/** A one-way message from a window to the host. */
export interface IpcSendContract<I extends Schema = Schema> {
  channel: string;
  input: I;
}

/** A request whose results arrive as events that carry the key field. */
export interface IpcStreamContract<
  I extends Schema = Schema,
  K extends string = string,
  C extends Schema = Schema,
  E extends Schema = Schema,
  F extends Schema = Schema,
> {
  channel: string;
  input: I;
  keyField: K;
  events: { chunk: IpcEventContract<C>; end: IpcEventContract<E>; error: IpcEventContract<F> };
}

// The method syntax above keeps contracts of specific schemas assignable to these tables.
export type RequestTable = Readonly<Record<string, IpcContract>>;
export type EventTable = Readonly<Record<string, IpcEventContract>>;
export type SendTable = Readonly<Record<string, IpcSendContract>>;

/** What a caller passes: defaults may be left out. */
export type ContractInput<C extends { input: Schema }> = z.input<C["input"]>;
/** What a handler receives: defaults and transforms applied. */
export type CheckedInput<C extends { input: Schema }> = z.output<C["input"]>;
export type ContractOutput<C extends { output: Schema }> = z.output<C["output"]>;

/** Declares one request; exists so that the callbacks see the types of its schemas. */
export function defineContract<I extends Schema, O extends Schema>(
  contract: IpcContract<I, O>,
): IpcContract<I, O> {
  return contract;
}

export function defineEvent<P extends Schema>(contract: IpcEventContract<P>): IpcEventContract<P> {
  return contract;
}

export function defineSend<I extends Schema>(contract: IpcSendContract<I>): IpcSendContract<I> {
  return contract;
}

export function defineStream<
  I extends Schema,
  K extends string,
  C extends Schema,
  E extends Schema,
  F extends Schema,
>(contract: IpcStreamContract<I, K, C, E, F>): IpcStreamContract<I, K, C, E, F> {
  return contract;
}
