/*
 * Wraps handlers so that the window receives an envelope, holding either a result or an error. A
 * contract request is parsed, handled, followed by its cache invalidations and, in development, an
 * output check; a thrown error is logged, offered to telemetry and returned as an error envelope.
 * Channels without a contract skip the schemas and invalidations, and one-way messages have no
 * reply, so their failures end in the log.
 */
import type { z } from "zod";
import type {
  CheckedInput,
  ContractOutput,
  IpcContract,
  IpcSendContract,
} from "#bridge/shared/contract.ts";
import { errorEnvelope, type IpcEnvelope, okEnvelope } from "#bridge/shared/envelope.ts";
import { ErrorKind, isVelkrinStudioError, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { jsonText } from "#bridge/shared/json.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { createLogger, type Logger } from "#host/base/logging.ts";
import { reportExceptionTelemetry } from "./telemetry.ts";
import type { IpcRequestEvent } from "#host/desktop/types.ts";
import { asBadInputError } from "./bad-input-error.ts";
import { addHandler, addListener } from "./handlers.ts";
import { queryInvalidationBus } from "./invalidation-bus.ts";

type MaybePromise<T> = T | Promise<T>;

/** Receives the checked input, defaults applied; what it throws reaches the window as an error. */
type ContractHandler<C extends IpcContract> = (
  event: IpcRequestEvent,
  input: CheckedInput<C>,
) => MaybePromise<ContractOutput<C>>;

/**
 * Generic per call, not per registrar, so one registrar serves many contracts while each handler
 * is still typed by its own.
 */
export type ContractRegistrar = <C extends IpcContract>(
  contract: C,
  handler: ContractHandler<C>,
) => void;

/** A handler without a contract: it receives every argument as the window sent it. */
export type RawHandler = (event: IpcRequestEvent, ...args: unknown[]) => unknown;

/**
 * Takes output warnings and one-way message failures, whichever scope a registrar was created
 * with.
 */
const log = createLogger("ipc_registrar");

/** Installs the handler of one contract. */
export const registerContractHandler: ContractRegistrar = (contract, handler) =>
  register(contract, handler);

/** A registrar that also logs each request, invalid inputs and failures under `scope`. */
export function createLoggedContractHandler(scope: string): ContractRegistrar {
  const logger = createLogger(scope);
  return (contract, handler) => register(contract, handler, logger);
}

/**
 * Shared by both contract registrars. Without a logger the request steps go unlogged, but errors
 * still reach telemetry and the window.
 */
function register<C extends IpcContract>(
  contract: C,
  handler: ContractHandler<C>,
  logger?: Logger,
): void {
  const { channel } = contract;

  const answer = async (event: IpcRequestEvent, argument: unknown): Promise<IpcEnvelope> => {
    // Parsing comes before the try block, so bad input is answered as a validation error without
    // an exception report.
    const checked = contract.input.safeParse(argument);
    if (!checked.success) {
      const error = new VelkrinStudioError(
        `[${channel}] Invalid input: ${issueText(checked.error)}`,
        ErrorKind.Validation,
      );
      logger?.error(`[${channel}] Invalid input`, error);
      return errorEnvelope(error);
    }
    // The parsed data goes on, not the raw argument; otherwise schema defaults would be lost.
    const input = checked.data as CheckedInput<C>;
    logger?.info(`[${channel}] Handling request`);
    try {
      const result = await handler(event, input);
      // Runs after the handler has succeeded, so a failed request invalidates nothing. It sits
      // inside the try, so an error thrown by the contract's own scope functions also becomes an
      // error reply.
      publishInvalidationsOf(contract, event, input, result);
      if (buildMode() === "development") warnOfWrongOutput(contract, result);
      return okEnvelope(result);
    } catch (thrown) {
      // One error serves log, telemetry and reply: the converted one if the helper returns one,
      // else what was thrown.
      const error = asBadInputError(thrown) ?? thrown;
      logger?.error(`[${channel}] Handler error`, error);
      // Expected errors are filtered out inside this call, so no check is needed here.
      reportExceptionTelemetry(error, { ipc_channel: channel });
      return errorEnvelope(error);
    }
  };
  addHandler(channel, answer);
}

function publishInvalidationsOf(
  contract: IpcContract,
  event: IpcRequestEvent,
  input: unknown,
  result: unknown,
): void {
  const scopes = contract.invalidates?.(input, result) ?? [];
  // Leaves before `originHandles` is asked, which therefore runs only when something changed.
  if (scopes.length === 0) return;
  queryInvalidationBus.publish(scopes, {
    originEndpoint: event.sender,
    originHandledScopes: contract.originHandles?.(input, result) ?? [],
  });
}

/**
 * Only logs. The parsed copy is discarded, so defaults or transforms in an output schema do not
 * alter the reply.
 */
function warnOfWrongOutput({ channel, output }: IpcContract, result: unknown): void {
  const checked = output.safeParse(result);
  if (!checked.success)
    log.error(`[${channel}] Output validation warning: ${issueText(checked.error)}`);
}

/**
 * Joins issues as `path: message`; an issue at `["names", 1]` starts with `names.1: `, and `; `
 * separates it from the next.
 */
function issueText(error: z.ZodError): string {
  return error.issues.map(({ path, message }) => `${path.join(".")}: ${message}`).join("; ");
}

/** Listens to the one-way messages of a contract; malformed ones are dropped. */
export function registerSendListener<C extends IpcSendContract>(
  contract: C,
  listener: (event: IpcRequestEvent, input: CheckedInput<C>) => MaybePromise<void>,
): void {
  const { channel } = contract;
  const hear = async (event: IpcRequestEvent, argument: unknown): Promise<void> => {
    try {
      const checked = contract.input.safeParse(argument);
      // The await keeps a rejected listener inside this try block.
      if (checked.success) await listener(event, checked.data as CheckedInput<C>);
      else log.error(`[${channel}] Invalid message dropped: ${issueText(checked.error)}`);
    } catch (error) {
      log.error(`[${channel}] Message failed`, error);
    }
  };
  // Nobody waits for this promise, so `hear` must catch its own failures. Only the first argument
  // of a message is passed on.
  addListener(channel, (event, argument) => void hear(event, argument));
}

/**
 * A registrar for channels without a contract. It logs arguments and the beginning of each result,
 * so keep secrets away from it.
 */
export function createLoggedIpcHandle(
  scope: string,
): (channel: string, handler: RawHandler) => void {
  const logger = createLogger(scope);
  return (channel, handler) =>
    addHandler(channel, async (event, ...args) => {
      try {
        logger.debug(`IPC: ${channel} called with args: ${jsonText(args)}`);
        const result = await handler(event, ...args);
        // Cuts the result text to 100 characters; the dots follow even when it was shorter.
        logger.debug(`IPC: ${channel} returned: ${jsonText(result).slice(0, 100)}...`);
        return okEnvelope(result);
      } catch (error) {
        logger.error(`Error in ${handler.name}: args: ${jsonText(args)}`, error);
        // Reports the original error, because the wrapping below would hide the name and message
        // by which expected failures are recognised.
        reportExceptionTelemetry(error, { ipc_channel: channel });
        return errorEnvelope(
          isVelkrinStudioError(error) ? error : new Error(`[${channel}] ${String(error)}`),
        );
      }
    });
}
