/*
 * Lets an owner create, list and revoke tokens for the tax office, and answers calls made with
 * them. A figure's route is open to anyone, because its handler checks the token itself: it looks
 * up the token's hash, picks the store, checks access, computes the figure and logs the outcome.
 * Accesses and calls are kept in two lists of the shop, and the list of accesses takes the last
 * use from the call log.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto'
import { EngineError } from '../../../shared/core/errors.ts'
import { DAY_MS } from '../../../shared/core/time.ts'
import { findById } from '../../../shared/core/validate.ts'
import { type Call, RefusalError, type Routes, refuse, trimmedText } from '../../call.ts'
import { createGuessLimit } from '../../guess-limit.ts'
import { defineList } from '../../lists.ts'
import type { Shop } from '../../shop.ts'
import { assertTaxed, isTaxFile, type TaxFigure } from './tax-figures.ts'

/** Access for the tax office: a token from the owner opens the figures of some shops until a given day. */

interface Access {
  id: string
  label: string
  /** The token's first letters, to recognise it. Of the whole token only the hash is stored. */
  prefix: string
  hash: string
  storeIds: string[]
  createdAt: string
  expiresAt: string
  revokedAt?: string
}

interface LoggedCall {
  /**
   * A running number, which gives the order of calls and the slot where one is stored.
   */
  place: number
  at: string
  route: string
  status: number
  /**
   * Missing if the token matched no access.
   */
  accessId?: string
  ip?: string
  storeId?: string
  code?: string
  rows?: number
}

const TOKEN_PREFIX = 'pajak_'
/**
 * The prefix and 4 more letters, so 10 in all.
 */
const SHOWN_LENGTH = TOKEN_PREFIX.length + 4
const DEFAULT_DAYS = 90
/** One year, including leap years, until the end of the last day. */
const MAX_DAYS = 367
const MAX_LABEL_LENGTH = 80
/** The log keeps this many calls. */
const MAX_CALLS = 1_000

const hashToken = (token: string) => createHash('sha256').update(token).digest('hex')

const storedAccesses = defineList<Access>('tax-accesses')
const storedCalls = defineList<LoggedCall>('tax-calls')

export function taxOfficeRoutes(shop: Shop, figures: Readonly<Record<string, TaxFigure>>): Routes {
  const accesses = storedAccesses(shop)
  const calls = storedCalls(shop)
  const withGuessLimit = createGuessLimit(shop.now)
  const callsNewestFirst = () => calls.all().sort((a, b) => b.place - a.place)
  const now = () => new Date(shop.now()).toISOString()

  function logCall(entry: Omit<LoggedCall, 'place' | 'at'>): void {
    // Continues from the newest stored call, so the numbering needs no counter of its own.
    const place = (callsNewestFirst()[0]?.place ?? 0) + 1
    // Slots are reused: call 1,001 goes to slot 1 and replaces call 1, which keeps the log at its
    // size.
    calls.put(String(place % MAX_CALLS), { place, at: now(), ...entry })
  }

  function listAccesses() {
    const recentCalls = callsNewestFirst()
    const auditors = accesses.all().map(({ hash: _hash, ...access }) => {
      // Refused calls of a known token count as use too. An access whose calls have all left the
      // log shows no last use.
      const last = recentCalls.find((call) => call.accessId === access.id)
      return { ...access, ...(last && { lastUsedAt: last.at, ...(last.ip && { lastIp: last.ip }) }) }
    })
    return { auditors: auditors.sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1)) }
  }

  function createAccess({ body }: Call) {
    const label = trimmedText(body.label)
    const storeIds = Array.isArray(body.storeIds) ? [...new Set(body.storeIds.map(String))] : []
    const latest = shop.now() + MAX_DAYS * DAY_MS
    // Without a day the access lasts 90 days. A text that is no date gives NaN here.
    const expiresAt = body.expiresAt == null ? shop.now() + DEFAULT_DAYS * DAY_MS : Date.parse(String(body.expiresAt))
    const isNamed = label !== '' && label.length <= MAX_LABEL_LENGTH
    const areShops = storeIds.length > 0 && storeIds.every((id) => findById(shop.state.stores, id))
    // The date check is a negated condition on purpose: comparisons with NaN are false, so an
    // unreadable date is refused as well.
    if (!isNamed || !areShops || !(expiresAt > shop.now() && expiresAt <= latest)) {
      refuse(400, 'AUDITOR_INVALID', 'An access needs a name, stores and a day within 12 months')
    }
    const token = `${TOKEN_PREFIX}${randomBytes(24).toString('base64url')}`
    const id = randomUUID()
    accesses.put(id, {
      id,
      label,
      prefix: token.slice(0, SHOWN_LENGTH),
      hash: hashToken(token),
      storeIds,
      createdAt: now(),
      expiresAt: new Date(expiresAt).toISOString(),
    })
    // The one time that the token itself is returned. Later it can't be read again, since only its
    // hash and first letters were stored.
    return { id, label, token }
  }

  function revokeAccess({ param }: Call) {
    const access = accesses.get(param('id')) ?? refuse(404, 'AUDITOR_NOT_FOUND', 'This access is unknown')
    // Revoking again keeps the first date. The entry stays in the list, so its token is answered
    // as revoked and not as unknown.
    if (!access.revokedAt) accesses.put(access.id, { ...access, revokedAt: now() })
    return { ok: true }
  }

  function listCalls({ query }: Call) {
    const limit = Math.min(MAX_CALLS, Math.max(1, Number(query.get('limit')) || MAX_CALLS))
    const rows = callsNewestFirst().slice(0, limit)
    return { rows: rows.map(({ place: _place, accessId: _accessId, ip: _ip, ...row }) => row) }
  }

  // Revocation is checked before expiry, and expiry before the store. An access ends exactly at
  // `expiresAt`, not after it.
  function assertAccess({ revokedAt, expiresAt, storeIds }: Access, storeId: string): void {
    if (revokedAt) refuse(403, 'AUDITOR_TOKEN_REVOKED', 'This access was revoked')
    if (Date.parse(expiresAt) <= shop.now()) refuse(403, 'AUDITOR_TOKEN_EXPIRED', 'This access has expired')
    if (!storeIds.includes(storeId)) refuse(403, 'AUDITOR_SCOPE', 'This access does not cover this store')
  }

  const answerFigure = (route: string, figure: TaxFigure) => async (call: Call) => {
    const hash = hashToken(call.token)
    const known = accesses.all().find((row) => row.hash === hash)
    // Guesses are limited, so that they can't fill the log. Valid tokens are exempt.
    const access = known ?? withGuessLimit(call.network, () => null) ?? undefined
    const requestedId = call.query.get('storeId') ?? ''
    // An access to a single store needs no `storeId`. With several stores the id stays empty, and
    // `assertAccess` refuses it as not covered.
    const storeId = requestedId || (access?.storeIds.length === 1 ? (access.storeIds[0] ?? '') : '')
    // The store is logged only if the shop has it, so that free text from the query doesn't get
    // into the log.
    const entry = {
      route,
      ...(access && { accessId: access.id }),
      ...(call.visitor.ip && { ip: call.visitor.ip }),
      ...(findById(shop.state.stores, storeId) && { storeId }),
    }
    try {
      // Inside the `try`, so that calls with unknown, revoked or expired tokens are logged like
      // failed figures.
      assertAccess(access ?? refuse(401, 'AUDITOR_TOKEN_INVALID', 'This token is not valid'), storeId)
      assertTaxed(shop, storeId)
      // Names are withheld whatever the query asks, since `redact` is set here and not read from
      // the call.
      const found = await figure({ query: call.query, storeId, redact: true })
      const { rows } = found as { rows?: unknown[] }
      logCall({ ...entry, status: 200, ...(Array.isArray(rows) && { rows: rows.length }) })
      if (!isTaxFile(found)) return found
      const headers = {
        'content-type': found.contentType,
        'content-disposition': `attachment; filename="${found.filename}"`,
      }
      return { status: 200, content: found.body, headers }
    } catch (error) {
      // A refusal keeps its own status, an error of the shared rules counts as 400, and anything
      // else as 500. The error is thrown on after logging.
      const status = error instanceof RefusalError ? error.status : error instanceof EngineError ? 400 : 500
      const { code } = error as { code?: string }
      logCall({ ...entry, status, ...(code && { code }) })
      throw error
    }
  }

  return {
    'GET /api/p/l10n_id/auditors': [['owner'], listAccesses],
    'POST /api/p/l10n_id/auditors': [['owner'], createAccess],
    'DELETE /api/p/l10n_id/auditors/:id': [['owner'], revokeAccess],
    'GET /api/p/l10n_id/auditors/log': [['owner'], listCalls],
    ...Object.fromEntries(
      Object.entries(figures).map(([name, figure]) => [
        `GET /api/p/l10n_id/v1/${name}`,
        [['anyone'], answerFigure(`GET /v1/${name}`, figure)] as const,
      ]),
    ),
  }
}
