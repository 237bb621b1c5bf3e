/*
 * Answers the owner's tax requests: reading figures, listing closed months and closing a month.
 * taxRoutes creates one chain and hands it to the figures and to the closing, so both work with
 * the same one. The shared figures also go to the tax office's routes, while the own figures are
 * served here to the owner only. The finished table passes through rateLimited, which puts a
 * counter in front of every route.
 */
import { manifest } from '../../../shared/plugins/l10n_id/manifest.ts'
import { type Call, type Routes, refuse, trimmedText } from '../../call.ts'
import { jsonParts } from '../../long-text.ts'
import type { Shop } from '../../shop.ts'
import { createTaxChain } from './tax-chain.ts'
import { closeMonth, closingsOfStore } from './tax-closings.ts'
import { assertTaxed, createTaxFigures, type TaxFigure } from './tax-figures.ts'
import { taxOfficeRoutes } from './tax-office.ts'

/** Routes for the monthly tax: figures, closing, and access for the tax office. */

const MINUTE = 60_000
const ROOT = '/api/p/l10n_id'

/** Limits calls per minute and caller, as the plugin's manifest says. */
function rateLimited(shop: Shop, routes: Routes): Routes {
  const calls = new Map<string, number>()
  let current = 0
  const limits: Readonly<Record<string, { rate: { limit: number } }>> = manifest.server.routes
  return Object.fromEntries(
    Object.entries(routes).map(([name, [who, route]]) => {
      // The manifest lists routes without the prefix, so "GET /api/p/l10n_id/monthly" is looked up
      // as "GET /monthly". A route it doesn't list gets 60 calls a minute.
      const limit = limits[name.replace(ROOT, '')]?.rate.limit ?? 60
      const limitedRoute = (call: Call) => {
        const minute = Math.floor(shop.now() / MINUTE)
        // A new minute empties the whole map, so old callers don't pile up in memory. Minutes are
        // fixed, so a caller can use up the limit late in one and again early in the next.
        if (minute !== current) calls.clear()
        current = minute
        // Callers who aren't signed in could send a new token each time, so their network counts.
        const key = `${name} ${who.includes('anyone') ? call.network : call.token}`
        const count = (calls.get(key) ?? 0) + 1
        calls.set(key, count)
        // With a limit of 60, the 60th call passes and the 61st is refused. Refused calls count
        // too.
        if (count > limit) refuse(429, 'RATE_LIMITED', 'Too many attempts. Wait a moment and try again.')
        return route(call)
      }
      return [name, [who, limitedRoute] as const]
    }),
  )
}

export function taxRoutes(shop: Shop): Routes {
  const chain = createTaxChain(shop)
  const { shared, own } = createTaxFigures(shop, chain)

  const answerFigure = (figure: TaxFigure) => async (call: Call) => {
    const storeId = call.query.get('storeId') ?? ''
    assertTaxed(shop, storeId)
    await shop.readAhead()
    return { status: 200, content: jsonParts(await figure({ query: call.query, storeId, redact: false })) }
  }

  function listClosedMonths({ query }: Call) {
    const storeId = query.get('storeId') ?? ''
    assertTaxed(shop, storeId)
    const rows = closingsOfStore(shop, storeId).map(({ month, closedAt, recap }) => {
      const { sales, refunds, voids, declared } = recap
      // Refunds and voids are documents of their own, so one sale and its refund make 2.
      return { month, closedAt, documents: sales.count + refunds.count + voids.count, declared }
    })
    return { periods: rows }
  }

  async function closePeriod({ body }: Call) {
    const storeId = trimmedText(body.storeId)
    assertTaxed(shop, storeId)
    // The chain is sealed before closeMonth starts. If sealing fails, the month isn't closed.
    const { month, closedAt } = await closeMonth(shop, storeId, body.month, await chain.seal())
    return { month, closedAt }
  }

  const figures = Object.entries({ ...shared, ...own }).map(([name, figure]) => [
    `GET ${ROOT}/${name}`,
    [['owner'], answerFigure(figure)] as const,
  ])
  return rateLimited(shop, {
    ...Object.fromEntries(figures),
    [`GET ${ROOT}/periods`]: [['owner'], listClosedMonths],
    [`POST ${ROOT}/periods/close`]: [['owner'], closePeriod],
    ...taxOfficeRoutes(shop, shared),
  })
}
