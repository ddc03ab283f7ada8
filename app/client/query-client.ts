import { QueryClient } from "@tanstack/solid-query"

/** What it holds is asked for again only when somebody says so. */
export const createQueryClient = (): QueryClient =>
  new QueryClient({
    defaultOptions: { queries: { refetchOnReconnect: false, refetchOnMount: false, refetchOnWindowFocus: false } },
  })
