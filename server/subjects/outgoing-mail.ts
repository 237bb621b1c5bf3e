/*
 * Turns queued requests for receipts and statements, and the daily summaries that are due, into
 * letters for `shop.mail`. A requested document is composed from the shop's state, handed over,
 * and answered with a recorded `email.outcome` command, whether that worked or not. Summaries keep
 * their progress in a stored row per store instead, written before, and again after, the letters
 * go out. That row decides on later calls whether a store is skipped, started or retried, and for
 * whom.
 */
import { randomUUID } from 'node:crypto'
import { recentRows } from '../../shared/core/long-list.ts'
import { documentModel } from '../../shared/documents/document.ts'
import { MAIL_ACTOR } from '../../shared/documents/emails.ts'
import { reversalRows } from '../../shared/documents/marks.ts'
import { withPaymentNames } from '../../shared/documents/payment-names.ts'
import { withShopDetails } from '../../shared/documents/presentation.ts'
import { frozenPresentation } from '../../shared/documents/receipt-documents.ts'
import { receiptRecord } from '../../shared/documents/record.ts'
import type { EmailRequest } from '../../shared/documents/rows.ts'
import { receiptNumber } from '../../shared/documents/source.ts'
import { statementModel, statementText } from '../../shared/documents/statement.ts'
import { documentFormat, documentText } from '../../shared/documents/text.ts'
import { digestLanguage } from '../../shared/documents/words.ts'
import { digestDue, digestRecipients } from '../../shared/reports/digest-schedule.ts'
import type { State } from '../../shared/state/model.ts'
import { findAccount } from '../../shared/value/account.ts'
import type { Mail } from '../mail.ts'
import type { Shop } from '../shop.ts'
import { mailWords } from '../words.ts'
import { type DigestDelivery, storedDeliveries } from './digest-deliveries.ts'
import type { Incidents } from './incidents.ts'
import { composeDigest } from './reports.ts'

/** Sends receipts, statements and daily summaries by mail. */

/** Older requests aren't sent, since a late receipt would confuse the guest. */
const MAX_AGE_MS = 3 * 86_400_000
/** Between attempts to send a daily summary. */
const RETRY_MS = 3_600_000

/**
 * The recipient is added at sending, so one composed summary can go to several addresses.
 */
type Letter = Omit<Mail, 'to'>

/** The language in which a till issued this receipt; for a statement, the last one of the till that asked for it. */
function issuedLanguage(state: State, { saleId, deviceId }: EmailRequest): string | undefined {
  const originals = recentRows(state.receiptDocuments ?? []).filter(({ kind }) => kind === 'original')
  // Without an original from the asking till, the last original of any till decides.
  const last = originals.findLast((row) => row.deviceId === deviceId) ?? originals.at(-1)
  return frozenPresentation(state, saleId ?? last?.saleId ?? '')?.language
}

/**
 * Returns null when the account or the sale isn't in the state, which the caller records as
 * `failed`.
 */
function composeLetter(shopState: State, request: EmailRequest): Letter | null {
  const { kind, saleId = '', accountId = '', period, at } = request
  const receiptLanguage = shopState.settings.receiptLanguage || issuedLanguage(shopState, request)
  const words = mailWords(shopState, digestLanguage({ settings: { receiptLanguage } }))
  const { t, money, day, language } = words
  // Some lines, such as the tip's, take their language from the settings.
  const state = { ...shopState, settings: { ...shopState.settings, receiptLanguage: language } }
  const sender = state.settings.businessName ? `${state.settings.businessName}: ` : ''
  if (kind === 'statement') {
    if (!findAccount(state, accountId)) return null
    // `at` follows the spread, so the statement is made for the time of the request, not of the
    // sending.
    const model = statementModel(state, accountId, { ...period, at })
    const subject = sender + t('statement.title', { label: model.refs.label })
    return { subject, text: statementText(model, { t, money, date: day, width: 0 }) }
  }
  const sale = receiptRecord(state, saleId, words)
  if (!sale) return null
  const paper = { state: withShopDetails(state, sale.storeId), words }
  const model = documentModel('receipt', withPaymentNames(paper, sale), { state: paper.state, language })
  // Rows about a reversal come before the receipt number. Without them the title is the number
  // alone.
  const title = [...reversalRows(model.reversal, words), t('receipt.number', { number: receiptNumber(sale) })]
  return { subject: sender + title.join(' · '), text: documentText(model, documentFormat(paper)) }
}

/**
 * `handed_off` means that `shop.mail` returned without throwing, not that the letter arrived.
 */
function sendRequestedDocument(shop: Shop, request: EmailRequest): 'handed_off' | 'failed' {
  try {
    const letter = composeLetter(shop.state, request)
    if (letter) shop.mail({ to: request.to, ...letter })
    return letter ? 'handed_off' : 'failed'
  } catch (error) {
    shop.report(error)
    return 'failed'
  }
}

/** Sends the documents that tills have requested. */
export function sendDocuments(shop: Shop): void {
  // A request exactly three days old is already too old. A date that can't be parsed gives NaN,
  // which fails the comparison, so that request is skipped too.
  const isWaiting = ({ status, at }: EmailRequest) => status === 'queued' && shop.now() - Date.parse(at) < MAX_AGE_MS
  for (const request of recentRows(shop.state.receiptRequests).filter(isWaiting)) {
    const data = { id: request.id, status: sendRequestedDocument(shop, request) }
    const at = new Date(shop.now()).toISOString()
    const command = { id: randomUUID(), type: 'email.outcome', data, actor: MAIL_ACTOR, deviceId: 'server', at }
    shop.record({ kind: 'command', command })
  }
}

/** Sends each shop the previous day's summary after the chosen hour, and retries until all recipients have it. */
export function sendDigests(shop: Shop, incidents: Incidents): void {
  const log = storedDeliveries(shop)
  for (const store of shop.state.stores) {
    const day = digestDue(shop.state, store, shop.now())
    const last = log.get(store.id)
    const isStarted = last?.day === day
    // Rows marked `sending` and `failed` both wait: after an attempt saved at 10:00, calls before
    // 11:00 skip the store.
    if (!day || (isStarted && (last.status === 'sent' || shop.now() - last.at < RETRY_MS))) continue
    // A retry keeps to the stored addresses. If the first of a, b and c got the letter and the
    // second threw, the row holds "b, c". The separator must match the one in `saveStatus`.
    const recipients = isStarted ? last.to.split(', ') : digestRecipients(store)
    // A copy, because it shrinks while `recipients` is being looped over.
    const unsent = [...recipients]
    const saveStatus = (status: DigestDelivery['status'], to: readonly string[]) =>
      log.put(store.id, { day, to: to.join(', '), status, at: shop.now() })
    // Saved before sending: a server that crashes now tries again after `RETRY_MS`, and not at each start.
    saveStatus('sending', recipients)
    // Not awaited, so the loop goes on to the next store while this summary is composed.
    composeDigest(shop, incidents, store.id, day)
      .then((letter) => {
        for (const to of recipients) {
          shop.mail({ to, ...letter })
          // Removed after the mail call, so a recipient whose call throws stays in the list for
          // the retry.
          unsent.shift()
        }
        saveStatus('sent', recipients)
      })
      .catch((error) => {
        shop.report(error)
        saveStatus('failed', unsent)
      })
  }
}
