import { createHash, randomBytes, randomUUID } from 'node:crypto'
import { EngineError } from '../../../shared/core/errors.ts'
import { DAY_MS } from '../../../shared/core/time.ts'
import { findById } from '../../../shared/core/validate.ts'
import { type Call, Refused, type Routes, refuse, textOf } from '../../call.ts'
import { createGuard } from '../../guesses.ts'
import { keptList } from '../../lists.ts'
import type { Shop } from '../../shop.ts'
import { assertTaxed, isFile, type TaxFigure } from './tax-figures.ts'

/** What the tax office may read by itself: the figures of some shops, until a day, with a token that the owner gave it. */

interface Access {
  id: string
  label: string
  /** The start of the token, by which people tell it from others. Of the whole only the hash is kept. */
  prefix: string
  hash: string
  storeIds: string[]
  createdAt: string
  expiresAt: string
  revokedAt?: string
}

interface LoggedCall {
  place: number
  at: string
  route: string
  status: number
  accessId?: string
  ip?: string
  storeId?: string
  code?: string
  rows?: number
}

const MARKER = 'pajak_'
const SHOWN = MARKER.length + 4
const USUAL_DAYS = 90
/** A year, whichever it is, to the end of its last day. */
const MOST_DAYS = 367
const LONGEST_LABEL = 80
/** Older calls make room for new ones. */
const MOST_CALLS = 1_000

const hashOf = (token: string) => createHash('sha256').update(token).digest('hex')

const accessesOf = keptList<Access>('tax-accesses')
const callsOf = keptList<LoggedCall>('tax-calls')

export function taxOffice(shop: Shop, figures: Readonly<Record<string, TaxFigure>>): Routes {
  const accesses = accessesOf(shop)
  const calls = callsOf(shop)
  const guarded = createGuard(shop.now)
  const newestFirst = () => calls.all().sort((a, b) => b.place - a.place)
  const now = () => new Date(shop.now()).toISOString()

  function log(entry: Omit<LoggedCall, 'place' | 'at'>): void {
    const place = (newestFirst()[0]?.place ?? 0) + 1
    calls.put(String(place % MOST_CALLS), { place, at: now(), ...entry })
  }

  function list() {
    const made = newestFirst()
    const auditors = accesses.all().map(({ hash: _hash, ...access }) => {
      const last = made.find((call) => call.accessId === access.id)
      return { ...access, ...(last && { lastUsedAt: last.at, ...(last.ip && { lastIp: last.ip }) }) }
    })
    return { auditors: auditors.sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1)) }
  }

  function create({ body }: Call) {
    const label = textOf(body.label)
    const storeIds = Array.isArray(body.storeIds) ? [...new Set(body.storeIds.map(String))] : []
    const latest = shop.now() + MOST_DAYS * DAY_MS
    const expiresAt = body.expiresAt == null ? shop.now() + USUAL_DAYS * DAY_MS : Date.parse(String(body.expiresAt))
    const isNamed = label !== '' && label.length <= LONGEST_LABEL
    const areShops = storeIds.length > 0 && storeIds.every((id) => findById(shop.state.stores, id))
    if (!isNamed || !areShops || !(expiresAt > shop.now() && expiresAt <= latest)) {
      refuse(400, 'AUDITOR_INVALID', 'An access needs a name, stores and a day within 12 months')
    }
    const token = `${MARKER}${randomBytes(24).toString('base64url')}`
    const id = randomUUID()
    accesses.put(id, {
      id,
      label,
      prefix: token.slice(0, SHOWN),
      hash: hashOf(token),
      storeIds,
      createdAt: now(),
      expiresAt: new Date(expiresAt).toISOString(),
    })
    return { id, label, token }
  }

  function revoke({ param }: Call) {
    const access = accesses.get(param('id')) ?? refuse(404, 'AUDITOR_NOT_FOUND', 'This access is unknown')
    if (!access.revokedAt) accesses.put(access.id, { ...access, revokedAt: now() })
    return { ok: true }
  }

  function journal({ query }: Call) {
    const limit = Math.min(MOST_CALLS, Math.max(1, Number(query.get('limit')) || MOST_CALLS))
    const rows = newestFirst().slice(0, limit)
    return { rows: rows.map(({ place: _place, accessId: _accessId, ip: _ip, ...row }) => row) }
  }

  function assertOpens({ revokedAt, expiresAt, storeIds }: Access, storeId: string): void {
    if (revokedAt) refuse(403, 'AUDITOR_TOKEN_REVOKED', 'This access was revoked')
    if (Date.parse(expiresAt) <= shop.now()) refuse(403, 'AUDITOR_TOKEN_EXPIRED', 'This access has expired')
    if (!storeIds.includes(storeId)) refuse(403, 'AUDITOR_SCOPE', 'This access does not cover this store')
  }

  const read = (route: string, figure: TaxFigure) => async (call: Call) => {
    const hash = hashOf(call.token)
    const known = accesses.all().find((row) => row.hash === hash)
    // Whoever guesses waits, and fills no journal; whoever holds a token doesn't wait for them.
    const access = known ?? guarded(call.caller, () => null) ?? undefined
    const asked = call.query.get('storeId') ?? ''
    const storeId = asked || (access?.storeIds.length === 1 ? (access.storeIds[0] ?? '') : '')
    const entry = {
      route,
      ...(access && { accessId: access.id }),
      ...(call.from.ip && { ip: call.from.ip }),
      ...(findById(shop.state.stores, storeId) && { storeId }),
    }
    try {
      assertOpens(access ?? refuse(401, 'AUDITOR_TOKEN_INVALID', 'This token is not valid'), storeId)
      assertTaxed(shop, storeId)
      const found = await figure({ query: call.query, storeId, redact: true })
      const { rows } = found as { rows?: unknown[] }
      log({ ...entry, status: 200, ...(Array.isArray(rows) && { rows: rows.length }) })
      if (!isFile(found)) return found
      const headers = {
        'content-type': found.contentType,
        'content-disposition': `attachment; filename="${found.filename}"`,
      }
      return { status: 200, content: found.body, headers }
    } catch (error) {
      const status = error instanceof Refused ? error.status : error instanceof EngineError ? 400 : 500
      const { code } = error as { code?: string }
      log({ ...entry, status, ...(code && { code }) })
      throw error
    }
  }

  return {
    'GET /api/p/l10n_id/auditors': [['owner'], list],
    'POST /api/p/l10n_id/auditors': [['owner'], create],
    'DELETE /api/p/l10n_id/auditors/:id': [['owner'], revoke],
    'GET /api/p/l10n_id/auditors/log': [['owner'], journal],
    ...Object.fromEntries(
      Object.entries(figures).map(([name, figure]) => [
        `GET /api/p/l10n_id/v1/${name}`,
        [['anyone'], read(`GET /v1/${name}`, figure)] as const,
      ]),
    ),
  }
}
