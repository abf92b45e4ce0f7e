const token =
  /(nonce|tok|token|csrf(_?key)?|(sess|post|form)_?key|formhash|auth(enticator)?|^signature)\]?$/i;

/** Some forums give their token a name of its own in each session. Without a value it is the version of a file. */
const randomName = /^(?=.*\d)(?=.*[a-f])[\da-f]{7,}$/;

/**
 * Whether a site guards an address by a token, without which no other site can lead there, as it does where something is
 * deleted or an invitation is answered. A mail's link may lead there by way of a scanner. A token that the address of
 * the `page` has, too, is that of the session. Some pages find theirs behind the "#".
 */
export const isGuardedAddress = (address: string, page: string): boolean =>
  Array.from(new URLSearchParams(address.replaceAll(/#[^?]*|[;?]/g, "&"))).some(
    ([name, value]) =>
      (token.test(name) && !page.includes(value)) ||
      (randomName.test(name) && value !== "" && !page.includes(name)) ||
      (/^https?:/i.test(value) && isGuardedAddress(value, page)),
  );
