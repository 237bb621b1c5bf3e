/*
 * Builds the print payload of a slip: plain text, HTML and the CSS for it. `kitchenPrintDocument`
 * works out the heading, banners and allergy text once and places them in both versions, so a
 * change to one of these values reaches both. Dishes go through `lineText` for the text and
 * `slipLine` for the HTML. In both, a negative quantity means a cancelled dish, which is shown
 * with a cancellation word and its amount without the sign.
 */
import { optionGroups } from '../../shared/catalogue/modifiers.ts'
import type { PrintPayload } from '../../shared/documents/paper.ts'
import { DEFAULT_BUSINESS_NAME } from '../../shared/documents/presentation.ts'
import type { State } from '../../shared/state/model.ts'
import type { KitchenOrder, SlipLine } from '../../shared/tickets/rows.ts'
import { formatDate, t } from '../i18n.ts'
import { html, type Markup } from '../ui/html.ts'
import {
  allergenMark,
  allergyText,
  elsewhereText,
  lineOptions,
  orderTypeLabel,
  quantityText,
  slipBanner,
  stationLabel,
  ticketTitle,
  typeBanner,
} from './slip-words.ts'

/** A slip on paper: plain text for receipt printers, and HTML for other printers. */

const RULE = '-'.repeat(30)
const DATE_FORMAT: Intl.DateTimeFormatOptions = {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
}

/**
 * `DISH_CSS` is appended after this and overrides parts of it: the second `h2` in the header, with
 * station and table, grows from 19 to 27 pixels.
 */
const CSS =
  '@page{margin:0}body{margin:0;background:#fff;color:#000;font-family:monospace}article{padding:12px;font-size:14px}header{text-align:center}h2{font-size:19px}h3{font-size:15px}'
/** Large, since cooks read the dishes from two steps away. */
const DISH_CSS =
  'article{display:flex;flex-direction:column}header h2+h2{font-size:27px}ul{margin:0;padding:0;list-style:none}li{padding:7px 0;border-top:1px dashed #000;font-size:23px;font-weight:bold;line-height:1.2;break-inside:avoid}li small{display:block;padding-left:1em;font-size:17px}li small.slip-wish{font-size:20px}li small.allergy{padding:2px 4px;background:#000;color:#fff}li>span:first-child{margin-right:.4em}li.cancelled{margin:4px 0;padding:7px;border:3px solid #000}'
/** Allergies are above everything else. */
const BANNER_CSS = '.banner{padding:4px;background:#000;color:#fff;text-align:center}.banner.allergy{order:-1}'

const isCancelled = ({ quantity }: SlipLine): boolean => quantity < 0

/**
 * A line of -2 Satay in the variant Large starts with the cancellation word, then `2 x Satay ·
 * Large`. Options, note, other table and allergens follow on lines of their own, and a missing one
 * leaves no blank line.
 */
function lineText(line: SlipLine): string {
  const name = line.variantName ? `${line.name} · ${line.variantName}` : line.name
  const mark = allergenMark(line)
  return [
    `${isCancelled(line) ? `${t('kitchen.cancelLine')} ` : ''}${quantityText(line)} x ${name}${line.stationId ? ` [${stationLabel(line)}]` : ''}`,
    ...lineOptions(line).map((label) => `+ ${label}`),
    ...(line.note ? [`${t('kitchen.print.note')}: ${line.note}`] : []),
    ...(line.elsewhere ? [`>> ${elsewhereText(line)}`] : []),
    ...(mark ? [`!! ${mark}`] : []),
  ].join('\n')
}

/** A dish, on the screen and on paper. */
export function slipLine(line: SlipLine): Markup {
  const mark = allergenMark(line)
  // `DISH_CSS` depends on this structure: it spaces the first `span`, frames `cancelled`, and sets
  // `slip-wish` and `allergy` apart from the other small lines. Renaming a class here changes the
  // paper too.
  return html`<li class="slip-line${isCancelled(line) && ' cancelled'}"><span>${quantityText(line)} ×</span><span>${isCancelled(line) && html`<b>${t('kitchen.cancelLine')}</b> `}${line.name}</span>
    ${line.variantName && html`<small>${line.variantName}</small>`}${optionGroups(line.modifiers ?? []).map(([group, chosen]) => html`<small>＋ <strong>${chosen}</strong>${group && html` <span>${group}</span>`}</small>`)}
    ${line.note && html`<small class="slip-wish">↳ ${line.note}</small>`}${line.stationId && html`<small>${stationLabel(line)}</small>`}${line.elsewhere && html`<small><b>→ ${elsewhereText(line)}</b></small>`}${mark && html`<small class="allergy">${mark}</small>`}</li>`
}

interface SlipPrintOptions {
  /** The number of this print. Only reprints (from 2) show it. */
  copy?: number
}

export function kitchenPrintDocument(
  state: State,
  slip: KitchenOrder,
  { copy = 0 }: SlipPrintOptions = {},
): PrintPayload {
  // An empty name falls back to the default as well, because of `||`.
  const business = state.settings.businessName || DEFAULT_BUSINESS_NAME
  const heading = `${stationLabel(slip).toUpperCase()} · ${ticketTitle(slip.ticketName)}`
  const date = formatDate(slip.createdAt, DATE_FORMAT)
  // The order matters, since the next line takes the three texts by position. A `copy` of 0 or 1
  // gives an empty text; 2 is the first number printed.
  const banners = [typeBanner(slip), slipBanner(state, slip), copy > 1 ? t('kitchen.print.copy', { n: copy }) : '']
  const [typeText, changeText, copyText] = banners
  const revisionText = slip.revision > 1 ? t('kitchen.print.revision', { revision: slip.revision }) : ''
  const allergy = allergyText(slip)

  // Returns a list to spread, so that an empty text adds no line at all instead of a blank one.
  const starred = (text: string | undefined) => (text ? [`*** ${text} ***`] : [])
  // Empty strings in this list are deliberate blank lines: one sets off the ticket's note, and the
  // last ends the text with a line break.
  const text = [
    business,
    heading,
    date,
    ...[orderTypeLabel(slip)].filter(Boolean),
    ...starred(typeText),
    ...(revisionText ? [revisionText] : []),
    ...starred(changeText),
    ...starred(copyText),
    ...(allergy ? [`!!! ${allergy} !!!`] : []),
    RULE,
    ...(slip.text ? [slip.text] : []),
    slip.lines.map(lineText).join('\n\n'),
    ...(slip.note ? ['', `${t('kitchen.print.ticketNote')}: ${slip.note}`] : []),
    '',
  ].join('\n')

  const band = (content: string | undefined, kind = '') => content && html`<h2 class="banner${kind}">${content}</h2>`
  // The allergy band stands after the other bands here, but `order:-1` in `BANNER_CSS` lifts it
  // above the header on paper. The plain text has no such step and keeps it below the banners.
  const parts = [
    html`<header><h2>${business}</h2><h2>${heading}</h2><p>${date}<br>${orderTypeLabel(slip)}</p></header>`,
    band(typeText),
    revisionText && html`<h3>${revisionText}</h3>`,
    band(changeText),
    band(copyText),
    band(allergy, ' allergy'),
    slip.text && html`<h2>${slip.text}</h2>`,
    html`<ul>${slip.lines.map(slipLine)}</ul>`,
    slip.note && html`<h3>${t('kitchen.print.note')} : ${slip.note}</h3>`,
  ]
  const page = html`<article>${parts}</article>`
  // The banner styles are added if at least one band is printed; a reprint with `copy` 2 is enough
  // on its own.
  const css = CSS + DISH_CSS + (banners.some(Boolean) || allergy ? BANNER_CSS : '')
  return { text, html: page.text, css }
}
