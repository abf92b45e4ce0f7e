interface Sortable {
  isFavorite: boolean;
  createdAt: Date;
  updatedAt?: Date;
}

/** Favourites first, and in each group what was worked on last. */
export function sortAppsFavoritesFirst<App extends Sortable>(apps: readonly App[]): App[] {
  const timeOf = ({ updatedAt, createdAt }: App) => Number(updatedAt ?? createdAt);
  return apps.toSorted(
    (a, b) => Number(b.isFavorite) - Number(a.isFavorite) || timeOf(b) - timeOf(a),
  );
}
