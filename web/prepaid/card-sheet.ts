/*
 * Finds a card by its code, first in the local state and, unless the sheet was opened to pick a
 * card, then on the server. Typing, Enter and camera events all end in lookUp, which clears the
 * previous find, raises lookupCount and shows a summary or an error. With onPick there is also a
 * footer button that hands the found card to the caller. The variables layer, request and
 * foundCard belong to the one sheet that can be open, so open closes an earlier one before it sets
 * them.
 */
import { type CardLookup, cardLookup } from '../../shared/prepaid/lookup.ts'
import { cardCodeFor, cardRef, cardTail, normalizeCardCode, resolveCard } from '../../shared/value/cards.ts'
import { offlineCardLimit } from '../../shared/value/prepaid-payments.ts'
import type { ActionTable, Client } from '../client/client.ts'
import { type Bridge, callApp } from '../device/hardware/bridge.ts'
import { type ServerError, withParams } from '../device/transport.ts'
import { t } from '../i18n.ts'
import { BACK_BUTTON, type Layer, openLayer } from '../shell/layer.ts'
import { type Content, fill, html, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { appBar, listGroup, listRow, primary, statusLine } from '../ui/kit.ts'
import { headlineAmount } from '../ui/money-sheet.ts'
import { notice, skeleton } from '../ui/states.ts'
import { labelWithAmount } from '../ui/submit-amount.ts'
import { cardCodeField } from './issue-sheet.ts'
import { dayAndYear } from './value-words.ts'

/** Looks up a scanned or typed card, and may choose it for a payment. Opens on top of the payment. */

/** Waits for the whole code, which a scanner types at once. */
const LOOKUP_DELAY_MS = 120

export interface FoundCard {
  /** The reference that replaces its code. */
  ref: string
  last4: string
  balance: number
  units: number
}

interface CardRequest {
  title: string
  /** The amount to pay. */
  due?: number
  /**
   * Called after the sheet has closed, and only with a card that was active when it was looked up.
   */
  onPick?(card: FoundCard): void
}

type CardClient = Pick<Client, 'state' | 'money' | 'now' | 'request' | 'networkDown'>

interface CardDeps {
  document: Document
  bridge: Pick<Bridge, 'offers' | 'bridgeCall'>
  /** Other actions with cards, shown unless a card is chosen for a payment. */
  moreActions(): Content
}

export function createCardSheet(client: CardClient, { document, bridge, moreActions }: CardDeps) {
  const { money } = client
  let layer: Layer | null = null
  let request: CardRequest | null = null
  let foundCard: FoundCard | null = null
  /** Identifies the latest lookup, so that a late answer for an earlier code is ignored. */
  let lookupCount = 0
  let lookupTimer: ReturnType<typeof setTimeout> | undefined

  // Gives null while the sheet is closed, so late callers do nothing.
  const findElement = <E extends HTMLElement>(selector: string) => layer?.root.querySelector<E>(selector) ?? null

  function cardSummary(card: CardLookup): Markup {
    const { code, balance, units, expiresAt, status } = card
    const uses = units !== undefined && t('prepaid.unitsLeft', { count: units })
    const until = expiresAt ? `${t('prepaid.card.expires')} ${dayAndYear(expiresAt)}` : t('value.noExpiry')
    // A card with units and no balance has the units as its headline. With both, the balance is
    // the headline and the units move to the notes.
    return headlineAmount({
      label: `${t('prepaid.card.number')} ${code}`,
      amount: uses && !balance ? uses : money(balance),
      notes: [
        statusLine(t(`prepaid.card.status.${status}`), status === 'active' ? 'ok' : 'off'),
        balance > 0 && uses,
        until,
      ],
    })
  }

  // Also redraws the button from foundCard, so set foundCard before the call.
  function showResult(answer: Content): void {
    const result = findElement('.card-found')
    if (result) fill(result, html`${answer}`)
    const button = findElement('.modal-footer')
    if (button) fill(button, confirmButton())
  }

  function confirmButton(): Markup {
    const { due } = request ?? {}
    // Shows what the card can cover: a balance of 30000 against 50000 due gives 30000. Without an
    // amount due, or with a balance of 0, the label has no amount.
    const pays = foundCard && due ? Math.min(foundCard.balance, due) : 0
    const label = t('prepaid.card.use')
    return primary(pays > 0 ? labelWithAmount(label, money(pays)) : label, 'card-use', '', { disabled: !foundCard })
  }

  const errorNotice = (text: string) => notice(text, 'error')

  /**
   * Asks the shop server about a card that this till doesn't know. Not for payments, which need a card that it knows.
   */
  async function askServer(code: string): Promise<void> {
    // Keeps the number of this lookup: if it is 4 and another lookup starts, lookupCount becomes 5
    // and the answer to 4 is dropped.
    const lookup = lookupCount
    const showIfCurrent = (answer: Content) => lookup === lookupCount && showResult(answer)
    if (client.networkDown()) {
      showIfCurrent(errorNotice(t('prepaid.card.onlineOnly')))
      return
    }
    showIfCurrent(skeleton('text', 2))
    try {
      // Addresses may be logged on their way, so the code itself is never in one.
      const card = await client.request('GET', withParams('/api/value/lookup', { code: cardRef(code) }))
      showIfCurrent(cardSummary(card as CardLookup))
    } catch (caught) {
      const error = caught as ServerError
      // An error with neither this code nor a status is shown as a missing connection.
      if (error.status === 404 || error.code === 'UNKNOWN_CARD') showIfCurrent(errorNotice(t('error.UNKNOWN_CARD')))
      else if (!error.status) showIfCurrent(errorNotice(t('prepaid.card.onlineOnly')))
      else
        showIfCurrent(
          errorNotice(t('prepaid.card.lookupFailed', { message: error.message || error.code || error.status })),
        )
    }
  }

  function lookUp(text: string): void {
    // Enter and the camera come here directly, so a delayed lookup of the same text must not
    // follow.
    clearTimeout(lookupTimer)
    if (!layer) return
    // Until the new code is found, the button must not use the card found before.
    foundCard = null
    lookupCount += 1
    const code = normalizeCardCode(text)
    // An emptied field clears the result instead of reporting an unknown card.
    if (!code) {
      showResult('')
      return
    }
    const card = cardLookup(client.state, code, client.now())
    if (card) {
      const { balance, units = 0, status } = card
      // A card that is known but not active is shown without becoming the pick, so the button
      // stays disabled.
      if (status === 'active')
        foundCard = { ref: cardCodeFor(client.state, code), last4: cardTail(code), balance, units }
      showResult(cardSummary(card))
    } else if (request?.onPick)
      showResult(errorNotice(t(resolveCard(client.state, code) ? 'prepaid.card.status.empty' : 'error.UNKNOWN_CARD')))
    else void askServer(code)
  }

  function close(): void {
    clearTimeout(lookupTimer)
    layer?.close()
    layer = null
    request = null
  }

  function open(options: CardRequest): void {
    close()
    request = options
    foundCard = null
    const { title, due, onPick } = options
    const code = cardCodeField('cardCode', t('prepaid.card.code'), t('prepaid.card.codeHelp'))
    const camera =
      bridge.offers('scanBarcode') &&
      listGroup(listRow({ title: t('prepaid.card.camera'), leading: uiIcon('qr'), action: 'card-camera' }))
    const offline =
      client.networkDown() &&
      notice(t('prepaid.card.offline', { limit: money(offlineCardLimit(client.state)) }), 'warn')
    const bar = appBar({
      title,
      subtitle: due ? money(due) : undefined,
      leading: { action: 'card-back', label: t('split.back'), attrs: BACK_BUTTON },
      actions: !onPick && moreActions(),
    })
    const foot = onPick && html`<footer class="modal-footer">${confirmButton()}</footer>`
    layer = openLayer(
      document,
      html`<div class="modal-backdrop is-page card-screen"><section class="modal is-page cta" role="dialog" aria-modal="true" aria-label="${title}">${bar}<div class="modal-body">${code}${camera}${offline}<div class="card-found" role="status"></div></div>${foot}</section></div>`,
      () => {
        // With layer at null, a lookup that is still waiting ends at once and camera scans are
        // left to other listeners.
        layer = null
      },
    )
    // Every input restarts the wait, and the value is read when it ends, so a burst of characters
    // leads to one lookup.
    layer.root.addEventListener('input', ({ target }) => {
      clearTimeout(lookupTimer)
      lookupTimer = setTimeout(() => lookUp((target as HTMLInputElement).value), LOOKUP_DELAY_MS)
    })
    layer.root.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' || !(event.target instanceof HTMLInputElement)) return
      event.preventDefault()
      lookUp(event.target.value)
    })
  }

  /** While the sheet is open, scanned codes are for it and not for the basket. */
  function readFromCamera(event: Event): void {
    const { text } = (event as CustomEvent).detail ?? {}
    const input = findElement<HTMLInputElement>('[name="cardCode"]')
    if (!input || !text) return
    event.stopImmediatePropagation()
    // Setting value in code fires no input event, so the lookup is called here.
    input.value = String(text)
    lookUp(input.value)
  }
  // Listens in the capture phase, so that stopImmediatePropagation can keep the event from
  // listeners that run later.
  document.defaultView?.addEventListener('tobrena-barcode', readFromCamera, { capture: true })

  const actions: ActionTable = {
    'card-check': () => open({ title: t('prepaid.verify.title') }),
    'card-back': close,
    'card-camera': () => void callApp(bridge, 'scanBarcode', 'scan.unavailable'),
    'card-use': () => {
      // Both are read before close, which sets request to null.
      const [card, onPick] = [foundCard, request?.onPick]
      if (!card || !onPick) return
      close()
      onPick(card)
    },
  }
  return { open, close, actions }
}

export type CardSheet = ReturnType<typeof createCardSheet>
