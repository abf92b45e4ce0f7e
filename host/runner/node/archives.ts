import { posix } from "node:path";
import { testVariable } from "#host/base/build-mode.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";
import { managedNodeVersion } from "./installation.ts";

/** A release of Node.js for one platform. */
export interface NodeArchive {
  name: string;
  sha256: string;
  /** What its executable must report. */
  version: string;
  /** Tried in this order. */
  urls: string[];
}

/** As the Node.js project publishes them, by the end of the archive's name. */
const digests: Record<string, string> = {
  "darwin-arm64.tar.gz": "e1a97e14c99c803e96c7339403282ea05a499c32f8d83defe9ef5ec66f979ed1",
  "darwin-x64.tar.gz": "dfd0dbd3e721503434df7b7205e719f61b3a3a31b2bcf9729b8b91fea240f080",
  "win-arm64.zip": "f274669adb93b1fd0fbf8f21fd078609e9dcc84333d4f2718d2dde3f9a161a01",
  "win-x64.zip": "0ae68406b42d7725661da979b1403ec9926da205c6770827f33aac9d8f26e821",
};

const releaseFolder = () =>
  `${serviceAddress("nodeDownloads") ?? "https://nodejs.org"}/dist/${managedNodeVersion}`;

const mirrorFolder = () =>
  `${serviceAddress("nodeMirror") ?? "https://registry.npmmirror.com"}/-/binary/node/${managedNodeVersion}`;

/** Null on a platform for which there is no managed Node.js. */
export function pickNodeArchive(
  platform: NodeJS.Platform = process.platform,
  arch: string = process.arch,
): NodeArchive | null {
  const testUrl = testVariable("VELKRIN_STUDIO_TEST_MANAGED_NODE_ARCHIVE_URL");
  if (testUrl) return testArchive(testUrl);
  const cpu = arch === "arm64" ? "arm64" : "x64";
  const ending = platform === "win32" ? `win-${cpu}.zip` : `${platform}-${cpu}.tar.gz`;
  const sha256 = digests[ending];
  if (!sha256) return null;
  const name = `node-${managedNodeVersion}-${ending}`;
  const urls = [releaseFolder(), mirrorFolder()].map((folder) => `${folder}/${name}`);
  return { name, sha256, version: managedNodeVersion, urls };
}

function testArchive(url: string): NodeArchive {
  return {
    name: posix.basename(new URL(url).pathname) || "velkrin-studio-test-managed-node.tar.gz",
    sha256: testVariable("VELKRIN_STUDIO_TEST_MANAGED_NODE_SHA256") ?? "",
    version:
      testVariable("VELKRIN_STUDIO_TEST_MANAGED_NODE_EXPECTED_VERSION") ?? managedNodeVersion,
    urls: [url],
  };
}

/** Where a user gets Node.js to install it by hand. */
export function nodeInstallerUrl(
  platform: NodeJS.Platform = process.platform,
  arch: string = process.arch,
): string {
  const file = `${releaseFolder()}/node-${managedNodeVersion}`;
  if (platform === "win32") return `${file}-${arch.startsWith("arm") ? "arm64" : "x64"}.msi`;
  // Only macOS can open a .pkg; the others choose from the release's files.
  return platform === "darwin" ? `${file}.pkg` : `${releaseFolder()}/`;
}
