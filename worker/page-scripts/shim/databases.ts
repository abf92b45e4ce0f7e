/** In the storage of the session, before a database's name: the version that the browser has. */
const versionPrefix = "morvint-database:";

/**
 * An undo brings back code that asks for an older version of a database than the browser has by now, and would
 * get none: what the user has entered would seem lost. It gets the present one, which has all that it knows.
 */
export function openNewerDatabases(): void {
  const { open } = IDBFactory.prototype;
  IDBFactory.prototype.open = function (name, version) {
    const present = Number(sessionStorage.getItem(versionPrefix + name));
    const request = open.call(this, name, version && Math.max(version, present));
    request.addEventListener("error", (event) => {
      if (request.error?.name !== "VersionError") return;
      event.stopImmediatePropagation();
      void this.databases().then((all) => {
        const { version: newer } = all.find((one) => one.name === name)!;
        sessionStorage.setItem(versionPrefix + name, `${newer}`);
        location.reload();
      });
    });
    // What code has opened before an update replaced it would keep the new code waiting.
    request.addEventListener("success", () => {
      const database = request.result;
      database.addEventListener("versionchange", () => database.close());
    });
    return request;
  };
}
