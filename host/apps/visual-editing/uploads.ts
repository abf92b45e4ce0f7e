import { posix } from "node:path";
import type { VisualEditingChange } from "#bridge/contracts/visual-editing.ts";
import { validationError } from "#bridge/shared/errors.ts";
import {
  maxUploadImageBytes,
  uploadImageName,
  uploadImageTypes,
} from "#bridge/shared/preview-page/image-upload.ts";
import { readProjectFile } from "#host/base/project-folder.ts";
import { withoutUnseenParts } from "../files/unseen-parts.ts";

/** The images of one save, and the places in "public/images" where they will go. */
export class ImageUploads {
  /** By path in the app. */
  readonly files = new Map<string, Buffer>();
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  /** Returns the image's address in the app. Another image of the same name is never replaced. */
  async add({
    fileName,
    base64Data,
    mimeType,
  }: NonNullable<VisualEditingChange["imageUpload"]>): Promise<string> {
    const endings = uploadImageTypes.get(mimeType);
    const bytes = withoutUnseenParts(Buffer.from(base64Data.replace(/^data:[^,]*,/, ""), "base64"));
    if (!endings) throw validationError(`Unsupported image type: ${mimeType}`);
    if (bytes.length === 0 || bytes.length > maxUploadImageBytes)
      throw validationError(`${fileName} is empty or larger than 7.5 MB.`);

    const { name, ext } = posix.parse(uploadImageName(fileName).replace(/^\.+/, ""));
    // The ending decides how the file is served.
    const ending = endings.includes(ext.toLowerCase()) ? ext : endings[0];
    for (let number = 1; ; number++) {
      const address = `/images/${name || "image"}${number > 1 ? `-${number}` : ""}${ending}`;
      const existing = await this.#contentAt(`public${address}`);
      if (existing && !existing.equals(bytes)) continue;
      this.files.set(`public${address}`, bytes);
      return address;
    }
  }

  async #contentAt(path: string): Promise<Buffer | null> {
    return this.files.get(path) ?? (await readProjectFile(this.#folder, path));
  }
}
