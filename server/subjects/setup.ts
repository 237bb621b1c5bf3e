import { exportConfig } from '../../shared/setup/config-export.ts'
import type { Routes } from '../call.ts'
import type { Shop } from '../shop.ts'

/** Exports the shop's setup and catalogue, to open another shop with them. */
export function setupRoutes(shop: Pick<Shop, 'now' | 'state'>): Routes {
  const config = () => exportConfig(shop.state, { catalogue: true, at: new Date(shop.now()).toISOString() })
  return { 'GET /api/config/export': [['owner'], config] }
}
