import { findById } from '../../shared/core/validate.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import { valueBlock } from '../../shared/documents/value-block.ts'
import { cardCodeFor, groupCode } from '../../shared/value/cards.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { qrSvg } from '../ui/qr.ts'
import { drawCode } from './issue-sheet.ts'
import { dayAndYear } from './value-words.ts'

/** New cards in clear: on this till alone, until its page is gone. Whoever buys one gets it printed, or sent. */

type FacesClient = Pick<Client, 'state' | 'money' | 'showModal' | 'closeModal'>

interface FacesDeps {
  codes: Map<string, string>
  /** Prints at once, by a way that keeps no copy. */
  print(markup: Markup, text: string, qr?: string): Promise<unknown>
  /** Shows a message, and hands it to WhatsApp. */
  chat(message: { saleId: string; title: string; text: string; customerId: string | null }): void
}

interface Face {
  code: string
  amount: number
}

export const cardFace = ({ code, amount }: Face, money: Client['money']): Markup =>
  html`<div class="card-face">${qrSvg(code, { label: t('prepaid.qrLabel') })}<b>${groupCode(code)}</b>${amount > 0 && html`<span class="amount">${money(amount)}</span>`}</div>`

export function createCardFaces(client: FacesClient, deps: FacesDeps) {
  const { money } = client
  /** Those on screen. */
  let shown: readonly Face[] = []

  function faces(given: readonly Face[]): Markup {
    shown = given
    return html`<div class="card-faces">${given.map((face) => cardFace(face, money))}</div>`
  }

  /** Sheets of new cards: it says what they are, and prints them. */
  function showFaces(title: string, help: string, given: readonly Face[]): void {
    const body = html`<p>${help}</p>${faces(given)}`
    client.showModal(title, body, () => client.closeModal(), {
      cta: true,
      submit: t('common.close'),
      footerContent: ghost(t('common.print'), 'cards-print'),
      name: 'prepaid-cards',
    })
  }

  /** A new card that is no item: what a refund left for whoever holds it. */
  const vouchers = {
    draw(): string {
      const code = drawCode()
      const ref = cardCodeFor(client.state, code)
      deps.codes.set(ref, code)
      return ref
    },
    show(ref: string, amount: number): void {
      const code = deps.codes.get(ref)
      if (code) showFaces(t('prepaid.voucher.title'), t('prepaid.voucher.help'), [{ code, amount }])
    },
  }

  const issuedBy = (sale: ReceiptRecord) =>
    (valueBlock(client.state, sale, { codes: deps.codes })?.issued ?? []).flatMap((row) =>
      row.code ? { ...row, code: row.code } : [],
    )

  /** Below the receipt that hands cards over. */
  function onReceipt(sale: ReceiptRecord): Content {
    const issued = issuedBy(sale)
    if (!issued.length) return ''
    const send = ghost(t('prepaid.ecard.button'), 'card-send', { id: sale.id })
    return html`<section class="new-cards stack tight">${faces(issued)}<div class="section-actions wrap">${ghost(t('common.print'), 'cards-print')}${send}</div></section>`
  }

  function send(saleId: string): void {
    const sale = findById(client.state.sales, saleId)
    const [card] = sale ? issuedBy(sale) : []
    if (!sale || !card) return
    const text = t('prepaid.ecard.message', {
      business: client.state.settings.businessName ?? '',
      amount: money(card.amount),
      code: groupCode(card.code),
      date: card.expiresAt ? dayAndYear(card.expiresAt) : '—',
    })
    deps.chat({ saleId, title: t('prepaid.ecard.title'), text, customerId: sale.customerId ?? null })
  }

  const actions: ActionTable = {
    'cards-print': async () => {
      const text = shown.map(({ code, amount }) => `${groupCode(code)}\n${money(amount)}`).join('\n\n')
      const markup = html`<div class="receipt">${shown.map((face) => cardFace(face, money))}</div>`
      await deps.print(markup, text, shown.length === 1 ? shown[0]?.code : undefined)
    },
    'card-send': ({ dataset }) => send(dataset.id ?? ''),
  }
  return { onReceipt, showFaces, vouchers, actions }
}

export type CardFaces = ReturnType<typeof createCardFaces>
