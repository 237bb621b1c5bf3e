/*
 * Turns a till's snapshot into the markup of one full screen, together with the phase that the
 * page writes to its root element. The page creates a new set of screens whenever it draws, then
 * picks pairing, waiting or signing itself and leaves the other choices to `current`. Nothing here
 * touches the document or remembers earlier snapshots. The page compares phase and text with what
 * it last showed, so equal input leads to no redraw. It also finds buttons, fields and the canvas
 * by selectors, which ties this markup to its listeners.
 */
import { formatMoney, formatNumber, type Language, type TextKey, type TextParams, translate } from '../../i18n.ts'
import { type Content, classes, html, type Markup } from '../../ui/html.ts'
import { qrSvg } from '../../ui/qr.ts'
import type { DisplayCharge, DisplayLine, DisplayPayment, DisplaySnapshot, SignText } from './snapshot.ts'

/** The screens of the customer display, one for each phase of a sale. */

type Phase = 'pair' | 'waiting' | 'sign' | 'idle' | 'paid' | 'payment' | 'basket'

/**
 * `phase` is more than a style hook: the page also reads it back to tell whether a customer is
 * being served.
 */
export interface DisplayScreen {
  phase: Phase
  body: Markup
}

const OWN_NAME = 'Tobrena'

/** A display without a till has no sale to show. */
export type PartialSnapshot = Partial<DisplaySnapshot>

/**
 * All screens close over this one `snapshot` and `language`, so a new answer from the till needs a
 * new call. Fields may be missing, as before the first answer or after unpairing, and the helpers
 * below have to cope with that.
 */
export function createDisplayScreens(language: Language, snapshot: PartialSnapshot) {
  const t = (key: TextKey, params?: TextParams) => translate(language, key, params)
  // A missing amount is shown as 0 in the snapshot's currency, so callers can pass optional sums
  // as they are.
  const money = (amount = 0) => formatMoney(amount, { currency: snapshot.currency, lang: language })
  const number = (value: number) => formatNumber(value, language)

  // Before a shop is known, the name is empty and the header falls back to `OWN_NAME`. The logo is
  // left out unless the snapshot has one.
  const { name, logo } = snapshot.store ?? { name: '' }
  const brand = html`<header class="display-brand">${logo && html`<img src="${logo}" alt="">`}<b>${name || OWN_NAME}</b></header>`
  const screen = (phase: Phase, content: Content): DisplayScreen => ({ phase, body: html`${brand}${content}` })

  const row = (label: string, amount: string, className = '') =>
    html`<div class="${classes('summary-row', className)}"><span>${label}</span><span class="amount">${amount}</span></div>`
  const largeAmount = (label: string, amount: number | undefined) =>
    html`<div class="display-total"><span>${label}</span><b class="amount">${money(amount)}</b></div>`
  const greeting = () =>
    Boolean(snapshot.customer) && html`<p class="display-hello">${t('display.hello', { name: snapshot.customer })}</p>`

  /** Omits taxes of 0. A service charge of 0 stays: it tells guests that they pay none. */
  const charges = () =>
    (snapshot.charges ?? [])
      .filter(({ kind, amount }) => amount !== 0 || kind !== 'tax')
      .map(({ label, amount, included }: DisplayCharge) => row(label, money(amount), included ? 'is-included' : ''))

  // ---------- without a till ----------

  const pair = (notice: string): DisplayScreen =>
    screen(
      'pair',
      html`<form class="display-center display-form" novalidate><h1>${t('display.pairTitle')}</h1><p>${t('display.pairIntro')}</p>${
        notice && html`<p class="modal-error" role="alert">${notice}</p>`
      }<div class="field tf tf-input code-field"><div class="tf-box"><input type="text" name="code" id="field-code" required maxlength="8" autocomplete="off" autocapitalize="characters" autocorrect="off" spellcheck="false"></div><label for="field-code">${t('display.code')}</label></div><button type="submit" class="primary">${t('display.pairSubmit')}</button></form>`,
    )

  /** `canPair` adds a button for the code of another till, in case this one was replaced. */
  const waiting = (canPair: boolean): DisplayScreen =>
    screen(
      'waiting',
      html`<section class="display-center"><i class="display-pulse" aria-hidden="true"></i><h1>${t('display.waiting')}</h1><p>${t('display.waitingHint')}</p>${
        canPair && html`<button type="button" class="text-button">${t('display.code')}</button>`
      }</section>`,
    )

  const idle = (): DisplayScreen => screen('idle', html`<p class="display-welcome">${t('display.welcome')}</p>`)

  // ---------- the order ----------

  const line = ({ quantity, name, detail, total }: DisplayLine) =>
    html`<li><span>${number(quantity)}×</span><span>${name}${detail && html`<small>${detail}</small>`}</span><span class="amount">${money(total)}</span></li>`

  // Tells guests that a bill is no receipt, and lists the parts if it is split. Two parts of
  // 50,000 give two texts joined by a dot; an empty split leaves out that line.
  function billNote(): Markup | false {
    const { bill } = snapshot
    if (!bill) return false
    const parts = bill.split.map(({ n, amount }) => t('documents.billSplitPart', { n, amount: money(amount) }))
    return html`<p class="display-note">${t('documents.billNotReceipt')}${
      parts.length > 0 && html`<br>${t('documents.billSplit', { parts: parts.join(' · ') })}`
    }</p>`
  }

  /** If some guests have paid, shows what is left. */
  function sums(): Content {
    // `due` is compared with undefined, so a due of 0 still counts as an amount left to pay. With
    // a total of 100,000 and a due of 40,000, the total becomes a plain row and 40,000 is the
    // large amount. Without `due`, the total itself is large.
    const { subtotal, discount = 0, total, due } = snapshot
    const rows = html`${row(t('common.subtotal'), money(subtotal))}${
      discount !== 0 && row(t('receipt.discounts'), `− ${money(discount)}`)
    }${charges()}`
    if (due === undefined) return html`${rows}${largeAmount(t('common.total'), total)}`
    return html`${rows}${row(t('common.total'), money(total))}${largeAmount(t('display.toPay'), due)}`
  }

  function basket(): DisplayScreen {
    const { lines = [], bill } = snapshot
    // Counts pieces, not lines: quantities of 2 and 1 give 3 items.
    const count = number(lines.reduce((sum, { quantity }) => sum + quantity, 0))
    const title = bill ? t('documents.billTitle', { version: bill.version }) : t('display.yourOrder')
    return screen(
      'basket',
      html`<section class="display-order"><div class="display-head"><h1>${title}</h1><span>${t('common.items', { count })}</span></div>${greeting()}<div class="display-lines"><ul>${lines.map(line)}</ul></div></section>
      <section class="display-sum">${sums()}${billNote()}</section>`,
    )
  }

  // ---------- the payment ----------

  function qrFigure({ qrContent, qrisImage }: Partial<DisplayPayment>): Markup | false {
    // Content made for this payment wins over the shop's own picture. With neither, the result is
    // false, and `payment` then gives the sums the `is-alone` class.
    const picture = qrContent
      ? qrSvg(qrContent, { label: 'QRIS' })
      : Boolean(qrisImage) && html`<img src="${qrisImage}" alt="QRIS">`
    return (
      picture && html`<figure class="display-qr">${picture}<figcaption>${t('display.scanQris')}</figcaption></figure>`
    )
  }

  function payment(): DisplayScreen {
    // A split payment shows its own part large and `due` in the row below: 30,000 of 90,000, for
    // example. Otherwise `due` is large, or `total` if `due` is missing or 0.
    const { due, total } = snapshot
    const { method, amount, split, ...codes }: Partial<DisplayPayment> = snapshot.payment ?? {}
    const figure = qrFigure(codes)
    return screen(
      'payment',
      html`${figure}<section class="${classes('display-sum', !figure && 'is-alone')}">${greeting()}${largeAmount(t('display.toPay'), split ? amount : due || total)}${
        method && html`<p class="display-method">${t('display.payWith', { method })}</p>`
      }${charges()}${split && row(t('common.total'), money(due))}</section>`,
    )
  }

  /** Emphasises the change, or the paid amount if there is none. */
  function paid(): DisplayScreen {
    // The review figure needs an address; a title alone shows nothing. Without a title, the
    // default text serves as both caption and label.
    const { paid, change = 0, review } = snapshot
    const title = review?.title || t('display.reviewDefault')
    const figure =
      Boolean(review?.url) &&
      html`<figure class="display-qr">${qrSvg(review?.url ?? '', { label: title })}<figcaption><b>${title}</b>${t('display.reviewScan')}</figcaption></figure>`
    // With 100,000 paid and 15,000 change, the paid sum is a row and the change is large. Without
    // change, the paid sum takes the large place.
    const amounts =
      change > 0
        ? html`${row(t('display.paid'), money(paid))}${largeAmount(t('display.change'), change)}`
        : largeAmount(t('display.paid'), paid)
    return screen(
      'paid',
      html`<section class="${classes('display-sum', !figure && 'is-alone')}"><h1>${t('display.thanks')}</h1>${amounts}</section>${figure}`,
    )
  }

  // ---------- a signature ----------

  function sign({ title, text }: SignText): DisplayScreen {
    // The page looks up `pre`, `canvas`, `.modal-error` and the `data-sign` buttons in this
    // markup, so renaming one of them breaks the pad. The error starts hidden and is filled by the
    // page.
    const parts = [
      html`<h1>${title || t('display.signTitle')}</h1><pre>${text}</pre><p class="muted">${t('display.signHint')}</p>`,
      html`<canvas width="640" height="240" aria-label="${t('display.signTitle')}"></canvas>`,
      html`<p class="modal-error" role="alert" hidden></p>`,
    ]
    const buttons = [
      html`<button type="button" class="ghost" data-sign="clear">${t('display.signClear')}</button>`,
      html`<button type="button" class="primary" data-sign="confirm">${t('display.signConfirm')}</button>`,
    ]
    return screen(
      'sign',
      html`<section class="display-sign">${parts}<div class="display-buttons">${buttons}</div></section>`,
    )
  }

  // Uses the phase `paid`, which the page doesn't count as being at rest, so a newer release isn't
  // taken while this is shown.
  const signed = (): DisplayScreen =>
    screen('paid', html`<section class="display-sum is-alone"><h1>${t('display.signThanks')}</h1></section>`)

  // `sign` is absent here because it needs a text. A snapshot in that phase without one, or with
  // an unknown phase, therefore falls back to the basket in `current`.
  const screens = { idle, paid, payment, basket }
  /** The screen for the till's last snapshot. */
  const current = (): DisplayScreen => screens[(snapshot.phase ?? 'basket') as keyof typeof screens]?.() ?? basket()

  return { t, pair, waiting, sign, signed, current }
}
