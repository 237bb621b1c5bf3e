/*
 * Draws cards as QR code, grouped code and amount, and prints them or puts one into a message.
 * Plain codes come from the shared codes map, keyed by card reference: vouchers.draw adds to it,
 * and receiptCards and openMessage hand it to valueBlock to find the issued cards of a sale. Both
 * showFaces and receiptCards draw through drawCards, which records the cards in visibleCards, and
 * cards-print prints whatever was recorded last.
 */
import { findById } from '../../shared/core/validate.ts'
import type { ReceiptRecord } from '../../shared/documents/source.ts'
import { valueBlock } from '../../shared/documents/value-block.ts'
import { cardCodeFor, groupCode } from '../../shared/value/cards.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { qrSvg } from '../ui/qr.ts'
import { randomCode } from './issue-sheet.ts'
import { dayAndYear } from './value-words.ts'

/** Shows the codes of new cards, to print or send them. Only this till knows them, until its page is closed. */

type FacesClient = Pick<Client, 'state' | 'money' | 'showModal' | 'closeModal'>

interface FacesDeps {
  codes: Map<string, string>
  /** Prints at once, without keeping a copy. */
  print(markup: Markup, text: string, qr?: string): Promise<unknown>
  /** Shows a message before it is sent with WhatsApp. */
  chat(message: { saleId: string; title: string; text: string; customerId: string | null }): void
}

interface NewCard {
  code: string
  amount: number
}

/**
 * The QR code holds the code as it is, while the text below it goes through groupCode. An amount
 * of 0 is left out.
 */
export const cardFace = ({ code, amount }: NewCard, money: Client['money']): Markup =>
  html`<div class="card-face">${qrSvg(code, { label: t('prepaid.qrLabel') })}<b>${groupCode(code)}</b>${amount > 0 && html`<span class="amount">${money(amount)}</span>`}</div>`

export function createCardFaces(client: FacesClient, deps: FacesDeps) {
  const { money } = client
  /** The cards on screen, which the print button prints. */
  let visibleCards: readonly NewCard[] = []

  /** Also makes them the cards that the print button prints. */
  function drawCards(cards: readonly NewCard[]): Markup {
    visibleCards = cards
    return html`<div class="card-faces">${cards.map((card) => cardFace(card, money))}</div>`
  }

  function showFaces(title: string, help: string, cards: readonly NewCard[]): void {
    const body = html`<p>${help}</p>${drawCards(cards)}`
    client.showModal(title, body, () => client.closeModal(), {
      cta: true,
      submit: t('common.close'),
      footerContent: ghost(t('common.print'), 'cards-print'),
      name: 'prepaid-cards',
    })
  }

  /** Vouchers that a refund creates: new cards that aren't sold as an item. */
  const vouchers = {
    // Returns only the reference and keeps the code in the map, so draw must come before show for
    // the same voucher.
    draw(): string {
      const code = randomCode()
      const ref = cardCodeFor(client.state, code)
      deps.codes.set(ref, code)
      return ref
    },
    show(ref: string, amount: number): void {
      const code = deps.codes.get(ref)
      // Without a code in the map there is nothing to draw, so no sheet opens.
      if (code) showFaces(t('prepaid.voucher.title'), t('prepaid.voucher.help'), [{ code, amount }])
    },
  }

  // flatMap drops the rows without a code and at the same time narrows the type, so callers get a
  // string.
  const issuedCards = (sale: ReceiptRecord) =>
    (valueBlock(client.state, sale, { codes: deps.codes })?.issued ?? []).flatMap((row) =>
      row.code ? { ...row, code: row.code } : [],
    )

  /** The new cards of a sale, below its receipt. */
  function receiptCards(sale: ReceiptRecord): Content {
    const cards = issuedCards(sale)
    // Returns before drawCards, so a sale without new cards leaves the cards to print as they
    // were.
    if (!cards.length) return ''
    const send = ghost(t('prepaid.ecard.button'), 'card-send', { id: sale.id })
    return html`<section class="new-cards stack tight">${drawCards(cards)}<div class="section-actions wrap">${ghost(t('common.print'), 'cards-print')}${send}</div></section>`
  }

  function openMessage(saleId: string): void {
    const sale = findById(client.state.sales, saleId)
    // Only the first card of the sale goes into the message, even if it issued more.
    const [card] = sale ? issuedCards(sale) : []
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
      const text = visibleCards.map(({ code, amount }) => `${groupCode(code)}\n${money(amount)}`).join('\n\n')
      const markup = html`<div class="receipt">${visibleCards.map((card) => cardFace(card, money))}</div>`
      // The separate QR argument holds one code, so it is passed only if a single card is visible;
      // the markup has a QR code for each card anyway.
      await deps.print(markup, text, visibleCards.length === 1 ? visibleCards[0]?.code : undefined)
    },
    'card-send': ({ dataset }) => openMessage(dataset.id ?? ''),
  }
  return { receiptCards, showFaces, vouchers, actions }
}

export type CardFaces = ReturnType<typeof createCardFaces>
