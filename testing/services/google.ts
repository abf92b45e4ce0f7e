/*
 * Passes sign-in and token requests on to an emulator and answers Drive requests from a map of
 * files. The two meet in `accessTokens`: a token issued through this service is noted there, and
 * Drive calls need one that is in the set. Tests look into a folder and change it directly, on the
 * same map that the routes use. Files made by a test are read-only to the application, while those
 * that it creates itself can be changed and deleted.
 */
import { randomUUID } from "node:crypto";
import type { drive_v3 as api } from "@googleapis/drive";
import { createEmulator, type Emulator } from "emulate";
import { dispatch, found, Refusal, type Routes } from "./routes.ts";
import { forward, type LocalService } from "./server.ts";

export const googleUserEmail = "ann@example.com";

/**
 * Folders have no type of their own: a file belongs to whatever id its `parent` names, even one
 * that has no entry, such as `root`.
 */
interface DriveFile {
  id: string;
  name: string;
  mimeType: string;
  parent: string;
  modifiedTime: string;
  trashed: boolean;
  content: Buffer;
  /** The application may only read what others have put there. */
  isReadOnly: boolean;
}

type Metadata = Pick<api.Schema$File, "name" | "mimeType" | "parents">;

/**
 * Google. The sign-in, with PKCE and refresh, is an emulator that others wrote. Its Drive can
 * neither update nor delete, so Drive is played here.
 */
export class GoogleService implements LocalService {
  readonly path = "/google";
  readonly files = new Map<string, DriveFile>();
  /** Drive may send shorter pages than were asked for. */
  largestPage = 1000;
  /** The tokens that Drive accepts. */
  readonly accessTokens = new Set<string>();
  #emulator!: Emulator;
  /**
   * Moves on by 1 ms with each change, so that two changes within the same millisecond still
   * differ in `modifiedTime` and keep their order.
   */
  #clock = Date.now();

  async start(): Promise<void> {
    const seed = { google: { users: [{ email: googleUserEmail }] } };
    this.#emulator = await createEmulator({ service: "google", port: 0, seed });
  }

  stop = () => this.#emulator.close();

  env(url: string) {
    return {
      GOOGLE_DRIVE_CLIENT_ID: "test-client",
      GOOGLE_DRIVE_CLIENT_SECRET: "test-client-secret",
      MORVINT_GOOGLE_ACCOUNTS_URL: url,
      MORVINT_GOOGLE_OAUTH_URL: url,
      MORVINT_GOOGLE_API_URL: url,
    };
  }

  async respond(request: Request, path: string): Promise<Response> {
    const query = new URL(request.url).searchParams;
    // The user consents at once.
    if (path === "/o/oauth2/v2/auth") {
      // Stands for the choice of an account. The query becomes the form that the emulator's
      // consent page would post, and the redirect is handed back for the caller to follow, as it
      // leads to the application.
      query.set("email", googleUserEmail);
      return fetch(`${this.#emulator.url}${path}/callback`, {
        method: "POST",
        body: query,
        redirect: "manual",
      });
    }
    if (path === "/token") {
      // Reads a clone, because `forward` needs the body afterwards.
      if (!new URLSearchParams(await request.clone().text()).has("client_secret")) {
        const refusal = {
          error: "invalid_request",
          error_description: "client_secret is missing.",
        };
        return Response.json(refusal, { status: 400 });
      }
      const response = await forward(request, `${this.#emulator.url}/oauth2/token`);
      const { access_token } = (await response.clone().json()) as { access_token?: string };
      // A refused request brings no token. A test can take one out of the set to make Drive reject
      // it.
      if (access_token) this.accessTokens.add(access_token);
      return response;
    }
    if (!this.accessTokens.has(request.headers.get("authorization")?.replace("Bearer ", "") ?? ""))
      return Response.json({ error: { message: "Invalid Credentials" } }, { status: 401 });
    return dispatch(this.#routes, `${request.method} ${path}`, { request, query });
  }

  /** The files of a folder by name. */
  list(folderId: string): Record<string, string> {
    // Of files with equal names, the one added last wins, which is also the one that `change`
    // picks.
    return Object.fromEntries(
      this.#childrenOf(folderId).map(({ name, content }) => [name, content.toString()]),
    );
  }

  /** Changes a folder as another computer would; null deletes a file. */
  change(folderId: string, files: Record<string, string | null>): void {
    for (const [name, text] of Object.entries(files)) {
      // A file that the application made stays writable when its text is changed here; only a new
      // one is marked read-only.
      const file =
        this.#childrenOf(folderId).findLast((child) => child.name === name) ??
        Object.assign(this.#add({ name, parents: [folderId] }), { isReadOnly: true });
      if (text === null) this.files.delete(file.id);
      else this.#write(file, Buffer.from(text));
    }
  }

  readonly #routes: Routes<{ request: Request; query: URLSearchParams }> = {
    "GET /drive/v3/files": ({ query }) => {
      // Only the name and the parent are taken from the search; other conditions have no effect.
      const search = query.get("q") ?? "";
      const name = /name='([^']+)'/.exec(search)?.[1];
      const matches = this.#childrenOf(found(/'([^']+)' in parents/.exec(search)?.[1])).filter(
        (file) => name === undefined || file.name === name,
      );
      // ISO times in UTC sort as text in the order of time.
      if (query.get("orderBy") === "modifiedTime")
        matches.sort((a, b) => a.modifiedTime.localeCompare(b.modifiedTime));
      // The page token is the index of the next file. With 5 matches and `largestPage` 2, the
      // pages start at 0, 2 and 4; the third would end at 6, which is not below 5, so it carries
      // no token. Without a token, `Number(null)` starts at 0.
      const start = Number(query.get("pageToken"));
      const end = start + this.largestPage;
      const fields = query.get("fields") ?? "nextPageToken,files(id,name,mimeType)";
      // `nextPageToken,files(id,name)` gives `id,name` for each file.
      const [, ofFile = ""] = /\bfiles\((.*?)\)/.exec(fields) ?? [];
      return {
        files: matches.slice(start, end).map((file) => describe(file, ofFile)),
        ...(fields.includes("nextPageToken") &&
          end < matches.length && { nextPageToken: String(end) }),
      } satisfies api.Schema$FileList;
    },
    "GET /drive/v3/files/*": ({ query }, id) => {
      const file = found(this.files.get(id));
      return query.get("alt") === "media"
        ? new Response(Uint8Array.from(file.content))
        : describe(file, query.get("fields"));
    },
    "POST /drive/v3/files": async ({ request, query }) =>
      describe(this.#add((await request.json()) as Metadata), query.get("fields")),
    "DELETE /drive/v3/files/*": (_, id) => {
      // The check throws before anything is deleted.
      this.files.delete(this.#findWritable(id).id);
      return new Response(null, { status: 204 });
    },
    "POST /upload/drive/v3/files": async ({ request, query }) => {
      assertUploadType(query, "multipart");
      // The first part is the metadata as JSON, the second the content.
      const [metadata, content] = await readMultipart(request);
      if (!metadata || !content) throw new Refusal(400, "Malformed multipart body");
      const file = this.#add(JSON.parse(metadata.toString()) as Metadata);
      return describe(this.#write(file, content), query.get("fields"));
    },
    "PATCH /upload/drive/v3/files/*": async ({ request, query }, id) => {
      assertUploadType(query, "media");
      const content = Buffer.from(await request.arrayBuffer());
      return describe(this.#write(this.#findWritable(id), content), query.get("fields"));
    },
  };

  #childrenOf(folderId: string): DriveFile[] {
    // A folder in the trash hides its files, though they are not marked themselves.
    if (this.files.get(folderId)?.trashed) return [];
    return [...this.files.values()].filter(
      ({ parent, trashed }) => parent === folderId && !trashed,
    );
  }

  #findWritable(id: string): DriveFile {
    const file = found(this.files.get(id));
    if (file.isReadOnly) throw new Refusal(403, "appNotAuthorizedToFile");
    return file;
  }

  #add({ name, mimeType, parents }: Metadata): DriveFile {
    // Advances the clock before it is read, so no two files share a time.
    const modifiedTime = new Date(++this.#clock).toISOString();
    const file = {
      id: randomUUID(),
      name: name ?? "Untitled",
      mimeType: mimeType ?? "text/plain",
      parent: parents?.[0] ?? "root",
      modifiedTime,
      trashed: false,
      content: Buffer.alloc(0),
      isReadOnly: false,
    };
    this.files.set(file.id, file);
    return file;
  }

  /**
   * Changes the object that the map holds, so there is nothing to store again, and returns it for
   * `describe`.
   */
  #write(file: DriveFile, content: Buffer): DriveFile {
    return Object.assign(file, { content, modifiedTime: new Date(++this.#clock).toISOString() });
  }
}

/** Drive sends the fields that were asked for, and of itself only three. */
function describe(
  { id, name, mimeType, modifiedTime, parent, trashed }: DriveFile,
  fields: string | null,
): api.Schema$File {
  const parents = [parent];
  const all = { id, name, mimeType, modifiedTime, parents, trashed } satisfies api.Schema$File;
  // Names are compared as they stand: `id,parents` gives these two, and an unknown name is left
  // out without an error.
  const wanted = (fields ?? "id,name,mimeType").split(",");
  return Object.fromEntries(Object.entries(all).filter(([field]) => wanted.includes(field)));
}

function assertUploadType(query: URLSearchParams, expected: string): void {
  if (query.get("uploadType") !== expected) throw new Refusal(400, "Invalid upload type");
}

async function readMultipart(request: Request): Promise<Buffer[]> {
  const boundary = /boundary=(.+)/.exec(request.headers.get("content-type") ?? "")?.[1];
  // Latin-1 maps each byte to one character and back, so binary content survives the split. The
  // line break in front lets the first boundary match the same separator as the others.
  const body = `\r\n${Buffer.from(await request.arrayBuffer()).toString("latin1")}`;
  // Two parts split into four pieces: what precedes the first boundary, the parts, and the closing
  // `--`. The slice keeps the middle two, and of each part what follows the blank line after its
  // headers.
  return body
    .split(`\r\n--${boundary}`)
    .slice(1, -1)
    .map((part) => Buffer.from(part.slice(part.indexOf("\r\n\r\n") + 4), "latin1"));
}
