import { keepPreviousData, type QueryKey, useQuery } from "@tanstack/react-query";

interface TextSearch<Hit> {
  queryKey: QueryKey;
  search: () => Promise<Hit[]>;
}

const noHits: readonly never[] = [];

/** Asks the host while there is text; the hits of the last text stay until the new ones come. */
export function useTextSearch<Hit>(text: string, { queryKey, search }: TextSearch<Hit>) {
  const hasText = text.trim() !== "";
  const { data, isFetching } = useQuery({
    queryKey,
    queryFn: search,
    enabled: hasText,
    placeholderData: keepPreviousData<Hit[]>,
  });
  return { hits: data ?? (noHits as readonly Hit[]), loading: hasText && isFetching };
}
