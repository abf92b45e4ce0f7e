/*
 * Gives a failed install of the managed Node.js a category beside its message; the error kind is
 * `Precondition` for every category.
 */
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

type Category = "unsupported" | "checksum" | "network" | "extract" | "disk" | "av-blocked";

export class ManagedNodeInstallError extends VelkrinStudioError {
  override readonly name = "ManagedNodeInstallError";
  readonly category: Category;

  constructor(message: string, category: Category, options?: ErrorOptions) {
    super(message, ErrorKind.Precondition, options);
    this.category = category;
  }
}
