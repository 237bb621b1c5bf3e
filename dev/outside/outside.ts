import type { ExternalServices } from '../../server/shop.ts'
import { readCard } from './menu-reader.ts'
import { createProvider } from './provider.ts'
import { providerRoutes } from './provider-page.ts'

/** Stand-ins for all that a shop server talks to: nobody here has a contract with a provider. */
export const OUTSIDE: ExternalServices = { provider: createProvider, readMenu: readCard, routes: providerRoutes }
