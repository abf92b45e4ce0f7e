// Loaded into Vite. It hashes an app's configuration, in which the app's folder stands, and bundles the
// packages anew where the hash differs. This keeps the text, so that a copy elsewhere can get its own hash.
import crypto from "node:crypto";
import { writeFileSync } from "node:fs";

const { hash } = crypto;
Object.assign(crypto, {
  hash(algorithm: string, text: string) {
    if (text.startsWith('{"define"')) {
      writeFileSync(process.env.VITE_CONFIG_TEXT!, text);
      process.exit();
    }
    return hash(algorithm, text, "hex");
  },
});
