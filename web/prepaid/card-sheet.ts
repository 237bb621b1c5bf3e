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
import { notice } from '../ui/states.ts'
import { labelWithAmount } from '../ui/submit-amount.ts'
import { cardCodeField } from './issue-sheet.ts'
import { dayAndYear } from './value-words.ts'

/** A card is scanned or typed: what it still holds, and whether it pays. It lies over the payment, which stays as it was. */

/** A scanner types the whole code at once. */
const TYPED_WITHIN = 120

export interface FoundCard {
  /** What stands for its code. */
  ref: string
  last4: string
  balance: number
  units: number
}

interface Asked {
  title: string
  /** What it should pay. */
  due?: number
  onPick?(card: FoundCard): void
}

type CardClient = Pick<Client, 'state' | 'money' | 'now' | 'toast' | 'request' | 'networkDown'>

interface CardDeps {
  document: Document
  bridge: Pick<Bridge, 'offers' | 'bridgeCall'>
  /** What else is done with cards, for whoever pays with none. */
  more(): Content
}

export function createCardSheet(client: CardClient, { document, bridge, more }: CardDeps) {
  const { money } = client
  let layer: Layer | null = null
  let asked: Asked | null = null
  let found: FoundCard | null = null
  /** An answer counts only for the code that stands in the field. */
  let lookups = 0
  let typing: ReturnType<typeof setTimeout> | undefined

  const place = <E extends HTMLElement>(selector: string) => layer?.root.querySelector<E>(selector) ?? null

  function about(card: CardLookup): Markup {
    const { code, balance, units, expiresAt, status } = card
    const uses = units !== undefined && t('prepaid.unitsLeft', { count: units })
    const until = expiresAt ? `${t('prepaid.card.expires')} ${dayAndYear(expiresAt)}` : t('value.noExpiry')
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

  function show(answer: Content): void {
    const result = place('.card-found')
    if (result) fill(result, html`${answer}`)
    const button = place('.modal-footer')
    if (button) fill(button, useButton())
  }

  function useButton(): Markup {
    const { due } = asked ?? {}
    const pays = found && due ? Math.min(found.balance, due) : 0
    const use = t('prepaid.card.use')
    return primary(pays > 0 ? labelWithAmount(use, money(pays)) : use, 'card-use', '', { disabled: !found })
  }

  const refused = (text: string) => notice(text, 'error')

  /** Whoever only asks about a card may ask the shop of one that this till doesn't hold. */
  async function askServer(code: string): Promise<void> {
    const asks = lookups
    const say = (answer: Content) => asks === lookups && show(answer)
    if (client.networkDown()) {
      say(refused(t('prepaid.card.onlineOnly')))
      return
    }
    try {
      // Whatever passes an address on may write it down: the code itself never stands in one.
      const card = await client.request('GET', withParams('/api/value/lookup', { code: cardRef(code) }))
      say(about(card as CardLookup))
    } catch (caught) {
      const error = caught as ServerError
      if (error.status === 404 || error.code === 'UNKNOWN_CARD') say(refused(t('error.UNKNOWN_CARD')))
      else if (!error.status) say(refused(t('prepaid.card.onlineOnly')))
      else say(refused(t('prepaid.card.lookupFailed', { message: error.message || error.code || error.status })))
    }
  }

  function lookUp(text: string): void {
    clearTimeout(typing)
    if (!layer) return
    found = null
    lookups += 1
    const code = normalizeCardCode(text)
    if (!code) {
      show('')
      return
    }
    const card = cardLookup(client.state, code, client.now())
    if (card) {
      const { balance, units = 0, status } = card
      if (status === 'active') found = { ref: cardCodeFor(client.state, code), last4: cardTail(code), balance, units }
      show(about(card))
    } else if (asked?.onPick)
      show(refused(t(resolveCard(client.state, code) ? 'prepaid.card.status.empty' : 'error.UNKNOWN_CARD')))
    else void askServer(code)
  }

  function close(): void {
    clearTimeout(typing)
    layer?.close()
    layer = null
    asked = null
  }

  function open(options: Asked): void {
    close()
    asked = options
    found = null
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
      actions: !onPick && more(),
    })
    const foot = onPick && html`<footer class="modal-footer">${useButton()}</footer>`
    layer = openLayer(
      document,
      html`<div class="modal-backdrop is-page card-screen"><section class="modal is-page cta" role="dialog" aria-modal="true" aria-label="${title}">${bar}<div class="modal-body">${code}${camera}${offline}<div class="card-found" role="status"></div></div>${foot}</section></div>`,
      () => {
        layer = null
      },
    )
    layer.root.addEventListener('input', ({ target }) => {
      clearTimeout(typing)
      typing = setTimeout(() => lookUp((target as HTMLInputElement).value), TYPED_WITHIN)
    })
    layer.root.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' || !(event.target instanceof HTMLInputElement)) return
      event.preventDefault()
      lookUp(event.target.value)
    })
  }

  /** While the sheet is open, the camera reads for it and not for the basket. */
  function fromCamera(event: Event): void {
    const { text } = (event as CustomEvent).detail ?? {}
    const code = place<HTMLInputElement>('[name="cardCode"]')
    if (!code || !text) return
    event.stopImmediatePropagation()
    code.value = String(text)
    lookUp(code.value)
  }
  document.defaultView?.addEventListener('tobrena-barcode', fromCamera, { capture: true })

  const actions: ActionTable = {
    'card-check': () => open({ title: t('prepaid.verify.title') }),
    'card-back': close,
    'card-camera': () => void callApp(bridge, 'scanBarcode', 'scan.unavailable'),
    'card-use': () => {
      const [card, onPick] = [found, asked?.onPick]
      if (!card || !onPick) return
      close()
      onPick(card)
    },
  }
  return { open, close, actions }
}

export type CardSheet = ReturnType<typeof createCardSheet>
