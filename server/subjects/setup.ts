import { exportConfig } from '../../shared/setup/config-export.ts'
import type { Routes } from '../call.ts'
import type { Shop } from '../shop.ts'

/** The setup of the whole shop with its catalogue, so that another one can open with it. */
export function setupRoutes(shop: Pick<Shop, 'now' | 'state'>): Routes {
  const config = () => exportConfig(shop.state, { catalogue: true, at: new Date(shop.now()).toISOString() })
  return { 'GET /api/config/export': [['owner'], config] }
}
