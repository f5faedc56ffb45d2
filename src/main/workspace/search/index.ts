import { createRPCController } from '#shared/rpc.ts'
import type { SearchRequest } from '#shared/search.ts'

import { searchService } from './search-service.ts'

export { searchService }

export const searchController = createRPCController({
  commandPalette: (request: SearchRequest) => searchService.search(request),
})
