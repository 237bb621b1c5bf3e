import { recentRows } from '../../shared/core/long-list.ts'
import { documentModel } from '../../shared/documents/document.ts'
import { MAIL_ACTOR } from '../../shared/documents/emails.ts'
import { reversalRows } from '../../shared/documents/marks.ts'
import { withPaymentNames } from '../../shared/documents/payment-names.ts'
import { ofShop } from '../../shared/documents/presentation.ts'
import { receiptRecord } from '../../shared/documents/record.ts'
import type { EmailRequest } from '../../shared/documents/rows.ts'
import { receiptNumber } from '../../shared/documents/source.ts'
import { statementModel, statementText } from '../../shared/documents/statement.ts'
import { documentFormat, documentText } from '../../shared/documents/text.ts'
import { digestDue, digestRecipients } from '../../shared/reports/digest-schedule.ts'
import type { State } from '../../shared/state/model.ts'
import { findAccount } from '../../shared/value/account.ts'
import type { Mail } from '../mail.ts'
import type { Shop } from '../shop.ts'
import { mailWords } from '../words.ts'
import { type DigestDelivery, digestLog } from './digest-deliveries.ts'
import type { Incidents } from './incidents.ts'
import { writtenDigest } from './reports.ts'

/** Receipts, statements and daily summaries that the shop sends by e-mail. */

/** A receipt that was asked for long ago, when nobody sent any, surprises its guest. */
const LATEST_MS = 3 * 86_400_000
/** After a summary couldn't be made or sent. */
const RETRY_MS = 3_600_000

type Letter = Omit<Mail, 'to'>

function letterOf(shop: State, { kind, saleId = '', accountId = '', period, at }: EmailRequest): Letter | null {
  const words = mailWords(shop)
  const { t, money, day, language } = words
  // Lines that come worded, as that of the tip, ask the settings for their language.
  const state = { ...shop, settings: { ...shop.settings, receiptLanguage: language } }
  const from = state.settings.businessName ? `${state.settings.businessName}: ` : ''
  if (kind === 'statement') {
    if (!findAccount(state, accountId)) return null
    const model = statementModel(state, accountId, { ...period, at })
    const subject = from + t('statement.title', { label: model.refs.label })
    return { subject, text: statementText(model, { t, money, date: day, width: 0 }) }
  }
  const sale = receiptRecord(state, saleId, words)
  if (!sale) return null
  const paper = { state: ofShop(state, sale.storeId), words }
  const model = documentModel('receipt', withPaymentNames(paper, sale), { state: paper.state, language })
  const title = [...reversalRows(model.reversal, words), t('receipt.number', { number: receiptNumber(sale) })]
  return { subject: from + title.join(' · '), text: documentText(model, documentFormat(paper)) }
}

function handOver(shop: Shop, request: EmailRequest): 'handed_off' | 'failed' {
  try {
    const letter = letterOf(shop.state, request)
    if (letter) shop.mail({ to: request.to, ...letter })
    return letter ? 'handed_off' : 'failed'
  } catch (error) {
    shop.report(error)
    return 'failed'
  }
}

/** Sends what tills have asked for. */
export function sendDocuments(shop: Shop): void {
  const isWaiting = ({ status, at }: EmailRequest) => status === 'queued' && shop.now() - Date.parse(at) < LATEST_MS
  for (const request of recentRows(shop.state.receiptRequests).filter(isWaiting)) {
    const data = { id: request.id, status: handOver(shop, request) }
    const at = new Date(shop.now()).toISOString()
    const id = `server:mail:${request.id}`
    const command = { id, type: 'email.outcome', data, actor: MAIL_ACTOR, deviceId: 'server', at }
    shop.keep({ kind: 'command', command })
  }
}

/** Sends each shop its summary of the day before, from the hour that it chose until everybody got it. */
export function sendDigests(shop: Shop, incidents: Incidents): void {
  const log = digestLog(shop)
  for (const store of shop.state.stores) {
    const day = digestDue(shop.state, store, shop.now())
    const last = log.get(store.id)
    const begun = last?.day === day
    if (!day || (begun && (last.status === 'sent' || shop.now() - last.at < RETRY_MS))) continue
    const all = begun ? last.to.split(', ') : digestRecipients(store)
    const waiting = [...all]
    const note = (status: DigestDelivery['status'], to: readonly string[]) =>
      log.put(store.id, { day, to: to.join(', '), status, at: shop.now() })
    // Written down first: nobody gets it at every start.
    note('sending', all)
    writtenDigest(shop, incidents, store.id, day)
      .then((letter) => {
        for (const to of all) {
          shop.mail({ to, ...letter })
          waiting.shift()
        }
        note('sent', all)
      })
      .catch((error) => {
        shop.report(error)
        note('failed', waiting)
      })
  }
}
