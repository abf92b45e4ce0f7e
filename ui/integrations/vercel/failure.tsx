import { ErrorKind, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { WebLink } from "#ui/shared/web-link.tsx";
import { VercelTokenForm } from "./token-form.tsx";

/** Where Vercel refuses the access token, only another one helps. It must not stand in a form. */
export function VercelFailure({ error }: { error: Error | null }) {
  if (!error) return null;
  const [text = "", url] = error.message.split(/ (?=https:\/\/\S+$)/);
  return (
    <>
      <Banner variant="danger">
        {text} {url && <WebLink url={url}>{url}</WebLink>}
      </Banner>
      {isVelkrinStudioError(error) && error.kind === ErrorKind.Auth && <VercelTokenForm />}
    </>
  );
}
