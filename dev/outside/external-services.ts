import type { ExternalServices } from '../../server/shop.ts'
import { transcribeMenu } from './menu-reader.ts'
import { createProvider } from './provider.ts'
import { providerRoutes } from './provider-page.ts'

/** Simulated services for the shop server, since real ones need a contract with a provider. */
export const EXTERNAL_SERVICES: ExternalServices = {
  provider: createProvider,
  readMenu: transcribeMenu,
  routes: providerRoutes,
}
