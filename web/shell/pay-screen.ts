import { type Attributes, attributes, type Content, classes, fill, html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { appBar, statusLine, type Tone } from '../ui/kit.ts'
import { BACK_BUTTON, type Layer, openLayer } from './layer.ts'

/** The screen of a payment in progress: state or code in the middle, actions at the bottom. */

export interface PayStep {
  label: Content
  does: string
  main?: boolean
}

export interface PayScreen {
  id: string
  title: string
  subtitle: string
  back: string
  amount: string
  /** A short state, explained by `help`. */
  state: string
  help: string
  tone: Tone
  /** The code to scan. Without one, the state takes its place. */
  code?: Markup | undefined
  icon?: IconName | undefined
  /** Animates the state while the payment is in progress. */
  moving?: boolean
  countdown?: string
  facts: readonly (readonly [label: string, value: string])[]
  steps: readonly PayStep[]
}

/** The attribute that holds a button's action. */
export type PayMark = 'data-psp' | 'data-pay-attempt'

function screenContent(screen: PayScreen, mark: PayMark): Markup {
  const { title, subtitle, back, amount, state, help, tone, code, icon = 'clock', moving, facts } = screen
  const markAttribute = (action: string): Attributes => ({ [mark]: action })
  const button = ({ label, does, main }: PayStep) =>
    html`<button type="button" class="${main ? 'primary' : 'ghost'}" ${attributes(markAttribute(does))}>${label}</button>`
  const stateSign = html`<div class="${classes('pay-sign', `is-${tone}`, moving && 'is-moving')}" role="status">${uiIcon(icon)}<b>${state}</b><p>${help}</p></div>`
  return html`${appBar({ title, subtitle, leading: { label: back, attrs: { ...markAttribute('close'), ...BACK_BUTTON } } })}
    <div class="pay-body">
      <div class="pay-middle">${code ? html`<div class="pay-code">${code}</div>` : stateSign}</div>
      <div class="pay-side">
        <p class="qris-amount amount">${amount}</p>
        <p class="pay-countdown amount"></p>
        ${code && html`<p role="status">${statusLine(state, tone)}</p><p class="muted">${help}</p>`}
        ${facts.length > 0 && html`<dl class="pay-facts">${facts.map(([label, value]) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`)}</dl>`}
        <div class="pay-steps stack tight">${screen.steps.map(button)}</div>
      </div>
    </div>`
}

export interface OpenScreen {
  paint(screen: PayScreen): void
  setCountdown(text: string): void
  close(): void
}

/** `onClosed` is called when the screen closes, even with the sheet below it. */
export function openPayScreen(
  page: Document,
  first: PayScreen,
  { mark, act, onClosed }: { mark: PayMark; act(action: string): unknown; onClosed(): void },
): OpenScreen {
  let content = screenContent(first, mark)
  const frame = html`<section id="${first.id}" class="qris-screen pay-screen" tabindex="-1" role="dialog" aria-modal="true" aria-label="${first.title}">${content}</section>`
  const layer: Layer = openLayer(page, frame, onClosed)
  layer.root.addEventListener('click', (event) => {
    const button = (event.target as Element).closest<HTMLElement>(`[${mark}]`)
    if (button) act(button.getAttribute(mark) ?? '')
  })

  function setCountdown(text = ''): void {
    const line = layer.root.querySelector('.pay-countdown')
    if (line) line.textContent = text
  }
  setCountdown(first.countdown)

  /** Called for every answer. Redraws only changes, so that buttons don't move under a finger. */
  function paint(screen: PayScreen): void {
    const newContent = screenContent(screen, mark)
    if (newContent.text !== content.text) {
      const hadFocus = layer.root.contains(page.activeElement)
      fill(layer.root, newContent)
      content = newContent
      if (hadFocus) layer.root.focus()
    }
    setCountdown(screen.countdown)
  }

  return { paint, setCountdown, close: layer.close }
}
