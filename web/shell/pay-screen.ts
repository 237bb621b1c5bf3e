import { type Attributes, attributes, type Content, classes, fill, html, type Markup } from '../ui/html.ts'
import { type IconName, uiIcon } from '../ui/icons.ts'
import { appBar, statusLine, type Tone } from '../ui/kit.ts'
import { BACK, type Layer, openLayer } from './layer.ts'

/** A payment on its way to a provider: the middle says how it stands, and the foot what to do now. */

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
  /** How it stands, in a word and a sentence. */
  state: string
  help: string
  tone: Tone
  /** What the customer scans; the sign of how it stands takes its place. */
  code?: Markup | undefined
  icon?: IconName | undefined
  /** Still on its way: the sign breathes. */
  moving?: boolean
  countdown?: string
  facts: readonly (readonly [label: string, value: string])[]
  steps: readonly PayStep[]
}

/** By which the screen finds its buttons again. */
export type PayMark = 'data-psp' | 'data-pay-attempt'

function inside(shown: PayScreen, mark: PayMark): Markup {
  const { title, subtitle, back, amount, state, help, tone, code, icon = 'clock', moving, facts } = shown
  const own = (action: string): Attributes => ({ [mark]: action })
  const button = ({ label, does, main }: PayStep) =>
    html`<button type="button" class="${main ? 'primary' : 'ghost'}" ${attributes(own(does))}>${label}</button>`
  const sign = html`<div class="${classes('pay-sign', `is-${tone}`, moving && 'is-moving')}" role="status">${uiIcon(icon)}<b>${state}</b><p>${help}</p></div>`
  return html`${appBar({ title, subtitle, leading: { label: back, attrs: { ...own('close'), ...BACK } } })}
    <div class="pay-body">
      <div class="pay-middle">${code ? html`<div class="pay-code">${code}</div>` : sign}</div>
      <div class="pay-side">
        <p class="qris-amount amount">${amount}</p>
        <p class="pay-countdown amount"></p>
        ${code && html`<p role="status">${statusLine(state, tone)}</p><p class="muted">${help}</p>`}
        ${facts.length > 0 && html`<dl class="pay-facts">${facts.map(([label, value]) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`)}</dl>`}
        <div class="pay-steps stack tight">${shown.steps.map(button)}</div>
      </div>
    </div>`
}

export interface OpenScreen {
  paint(shown: PayScreen): void
  countdown(text: string): void
  close(): void
}

/** `gone` is told when it leaves, also with the sheet under it. */
export function openPayScreen(
  page: Document,
  first: PayScreen,
  { mark, act, gone }: { mark: PayMark; act(action: string): unknown; gone(): void },
): OpenScreen {
  let drawn = inside(first, mark)
  const frame = html`<section id="${first.id}" class="qris-screen pay-screen" tabindex="-1" role="dialog" aria-modal="true" aria-label="${first.title}">${drawn}</section>`
  const layer: Layer = openLayer(page, frame, gone)
  layer.root.addEventListener('click', (event) => {
    const button = (event.target as Element).closest<HTMLElement>(`[${mark}]`)
    if (button) act(button.getAttribute(mark) ?? '')
  })

  function countdown(text = ''): void {
    const line = layer.root.querySelector('.pay-countdown')
    if (line) line.textContent = text
  }
  countdown(first.countdown)

  /** Each answer comes here, and most say nothing new: a button must not go from under a finger. */
  function paint(shown: PayScreen): void {
    const now = inside(shown, mark)
    if (now.text !== drawn.text) {
      const hadFocus = layer.root.contains(page.activeElement)
      fill(layer.root, now)
      drawn = now
      if (hadFocus) layer.root.focus()
    }
    countdown(shown.countdown)
  }

  return { paint, countdown, close: layer.close }
}
