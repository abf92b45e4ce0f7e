let isFirstSession = false;

/** Start-up says whether the application runs for the first time. */
export function setFirstSessionFlag(value: boolean): void {
  isFirstSession = value;
}

export function getFirstSessionFlag(): boolean {
  return isFirstSession;
}
