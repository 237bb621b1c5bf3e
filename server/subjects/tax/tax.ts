import { manifest } from '../../../shared/plugins/l10n_id/manifest.ts'
import { type Call, type Routes, refuse, textOf } from '../../call.ts'
import type { Shop } from '../../shop.ts'
import { taxChain } from './tax-chain.ts'
import { closeMonth, closingsIn } from './tax-closings.ts'
import { assertTaxed, type TaxFigure, taxFigures } from './tax-figures.ts'
import { taxOffice } from './tax-office.ts'

/** The month's tax: its figures for the owner and for the tax office, and its closing. */

const MINUTE = 60_000
const ROOT = '/api/p/l10n_id'

/** Every route takes so many calls a minute of each caller, as the plugin says. */
function limited(shop: Shop, routes: Routes): Routes {
  const calls = new Map<string, number>()
  let current = 0
  const limits: Readonly<Record<string, { rate: { limit: number } }>> = manifest.server.routes
  return Object.fromEntries(
    Object.entries(routes).map(([name, [who, route]]) => {
      const limit = limits[name.replace(ROOT, '')]?.rate.limit ?? 60
      const counted = (call: Call) => {
        const minute = Math.floor(shop.now() / MINUTE)
        if (minute !== current) calls.clear()
        current = minute
        // Whoever isn't signed in may name another token each time.
        const key = `${name} ${who.includes('anyone') ? call.caller : call.token}`
        const count = (calls.get(key) ?? 0) + 1
        calls.set(key, count)
        if (count > limit) refuse(429, 'RATE_LIMITED', 'Too many attempts. Wait a moment and try again.')
        return route(call)
      }
      return [name, [who, counted] as const]
    }),
  )
}

export function taxRoutes(shop: Shop): Routes {
  const chain = taxChain(shop)
  const { shared, own } = taxFigures(shop, chain)

  const read = (figure: TaxFigure) => async (call: Call) => {
    const storeId = call.query.get('storeId') ?? ''
    assertTaxed(shop, storeId)
    await shop.readAhead()
    return figure({ query: call.query, storeId, redact: false })
  }

  function periods({ query }: Call) {
    const storeId = query.get('storeId') ?? ''
    assertTaxed(shop, storeId)
    const rows = closingsIn(shop, storeId).map(({ month, closedAt, recap }) => {
      const { sales, refunds, voids, declared } = recap
      return { month, closedAt, documents: sales.count + refunds.count + voids.count, declared }
    })
    return { periods: rows }
  }

  async function close({ body }: Call) {
    const storeId = textOf(body.storeId)
    assertTaxed(shop, storeId)
    const { month, closedAt } = closeMonth(shop, storeId, body.month, await chain.seal())
    return { month, closedAt }
  }

  const figures = Object.entries({ ...shared, ...own }).map(([name, figure]) => [
    `GET ${ROOT}/${name}`,
    [['owner'], read(figure)] as const,
  ])
  return limited(shop, {
    ...Object.fromEntries(figures),
    [`GET ${ROOT}/periods`]: [['owner'], periods],
    [`POST ${ROOT}/periods/close`]: [['owner'], close],
    ...taxOffice(shop, shared),
  })
}
