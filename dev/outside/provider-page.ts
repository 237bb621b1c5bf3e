/*
 * Serves a small web page and the three calls behind it, with which simulated payments are listed,
 * paid or refused, and the shop gets methods to try them with. A click on the page goes to
 * `playCustomer`, which changes the transaction at the provider and then hands the provider's
 * notice to the shop's payment attempts, unless it is to be kept silent. The page asks for the
 * list again after each click and every second, so it also shows what the till starts or cancels
 * meanwhile.
 */
import { randomUUID } from 'node:crypto'
import { type Call, type Routes, refuse } from '../../server/call.ts'
import type { Shop } from '../../server/shop.ts'
import { createAttempts } from '../../server/subjects/attempts.ts'
import { assertEnum } from '../../shared/core/validate.ts'
import { isPspMethod } from '../../shared/plugins/psp/engine.ts'
import { paymentProvider } from '../../shared/schemas/hooks.ts'
import { createProvider, PAYER_DEEDS } from './provider.ts'

/**
 * A page where the owner acts as the customer's phone and the card terminal. Only for the owner: anybody else could
 * confirm payments that nobody made.
 */

const MAX_LISTED = 20

/**
 * The script is part of a template literal, so it joins its texts with `+`: a backtick or a dollar
 * sign with a brace would be taken by the outer literal. It calls paths below its own address, so
 * they have to match the routes at the end. `draw` compares the answer with the one shown last and
 * leaves the page alone if they are equal, so buttons aren't replaced every second.
 */
const PAGE = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>The provider</title>
<style>
  body { max-width: 30rem; margin: 0 auto; padding: 1rem; background: #f4f3ee; color: #16201d; font: 1rem/1.4 system-ui, sans-serif }
  h1 { font-size: 1.25rem }
  article { margin: 0 0 .75rem; padding: 1rem; border-radius: .875rem; background: #fff }
  b { font-size: 1.5rem; font-variant-numeric: tabular-nums }
  p { margin: .25rem 0 .75rem; color: #5d6662 }
  button { min-height: 3rem; padding: 0 1.25rem; border: 0; border-radius: .625rem; background: #173f3b; color: #fff; font: inherit; font-weight: 700 }
  button + button { margin-left: .5rem; background: #a3352a }
</style>
<h1>The provider: what customers and card terminals do</h1>
<label><input type="checkbox" id="silent"> The shop isn't told of it, and has to ask</label>
<main></main>
<script>
  const asked = new URLSearchParams(location.search).get('pay')
  const call = async (method, path, body) => {
    const answer = await fetch(location.pathname + path, { method, ...(body && { body: JSON.stringify(body) }) })
    return answer.json()
  }
  const button = (text, work) => Object.assign(document.createElement('button'), { textContent: text, onclick: work })
  const say = (name, text) => Object.assign(document.createElement(name), { textContent: text })
  const plays = (id, deed) => async () => {
    await call('POST', '/transactions/' + encodeURIComponent(id), { deed, silent: document.getElementById('silent').checked })
    await draw()
  }
  let shown = ''
  async function draw() {
    const { transactions = [], connected, error } = await call('GET', '/transactions')
    const text = JSON.stringify([transactions, connected, error])
    if (text === shown) return
    shown = text
    const main = document.querySelector('main')
    if (error) return main.replaceChildren(say('p', 'Only the owner plays here: open this page in a browser that is signed in to the office as the owner.'))
    const rows = transactions.filter(({ id }) => !asked || id === asked).map(({ id, kind, amount, state, taken }) => {
      const row = document.createElement('article')
      const waits = state === 'awaiting_customer'
      const times = taken.length > 1 ? ', ' + taken.length + ' times' : ''
      row.append(say('b', 'Rp ' + amount.toLocaleString('id-ID')), say('p', (kind === 'qris' ? 'QRIS code' : kind === 'refund' ? 'Refund' : 'Card terminal') + ' · ' + state + times + ' · ' + id))
      if (kind !== 'refund') row.append(button(waits ? 'Pay' : taken.length ? 'Pay once more' : 'Pay all the same', plays(id, 'pay')))
      if (waits) row.append(button('Refuse', plays(id, 'refuse')))
      return row
    })
    if (!connected) rows.unshift(say('p', 'This shop has no method that this provider confirms yet.'), button('Connect QRIS and a card terminal', async () => {
      await call('POST', '/connect', {})
      await draw()
    }))
    else if (!rows.length) rows.push(say('p', 'Nobody is asked to pay now. At the till, take a payment by Live QRIS or by Card terminal.'))
    main.replaceChildren(...rows)
  }
  draw()
  setInterval(draw, 1000)
</script>
</html>`

export function providerRoutes(shop: Shop): Routes {
  const provider = createProvider(shop)
  const { receiveNotice } = createAttempts(shop)
  const isConnected = () => shop.state.paymentMethods.some((method) => paymentProvider(method) !== 'manual')

  const servePage = () => ({ status: 200, content: PAGE, headers: { 'content-type': 'text/html; charset=utf-8' } })

  // `all` looks up each transaction by `find`, so those whose time is over are listed as expired.
  // Sorting comes before the cut, so that the newest 20 remain.
  const listTransactions = () => ({
    transactions: provider
      .all()
      .sort((a, b) => b.startedAt - a.startedAt)
      .slice(0, MAX_LISTED),
    connected: isConnected(),
  })

  function playCustomer({ param, body }: Call) {
    const deed = assertEnum(body.deed, PAYER_DEEDS, 'deed')
    // Null means an unknown id, or a refusal of what no longer awaits the customer. A known
    // transaction can be paid in any state, so late and double payments get through.
    const notice = provider.playCustomer(param('id'), deed) ?? refuse(409, 'PAYMENT_NOT_CANCELLABLE', 'It is decided')
    // The transaction has changed already at this point. A silent deed therefore leaves the shop
    // behind until it asks the provider, as when a notice gets lost.
    if (body.silent !== true) receiveNotice(notice)
    return { ok: true }
  }

  /** Adds a QRIS and a terminal method if the shop has none. */
  function connectMethods() {
    const enablePlugin = { id: randomUUID(), type: 'plugins.enable', data: { id: 'psp' } }
    const command = { ...enablePlugin, actor: 'owner', deviceId: 'server', at: new Date(shop.now()).toISOString() }
    // Runs on each call, also if the plugin is enabled already, and before the QRIS method is
    // saved, which carries data for this plugin in `ext`.
    shop.record({ kind: 'command', command })
    const methods = shop.state.paymentMethods
    if (!methods.some(isPspMethod)) {
      const ext = { psp: { account: 'main' } }
      const qris = { id: 'qris-live', name: 'Live QRIS', type: 'qris', provider: 'psp.doku', ext }
      shop.saveEntity('paymentMethods', qris, 'owner')
    }
    // Checked apart from the QRIS method, so a shop that has one of the two gets only the other.
    if (!methods.some(({ provider: name }) => name === 'fake')) {
      shop.saveEntity(
        'paymentMethods',
        { id: 'terminal', name: 'Card terminal', type: 'card', provider: 'fake' },
        'owner',
      )
    }
    return { ok: true }
  }

  // Anyone may open the page, since a QRIS code holds its address, but it contains no
  // transactions. Those come from the calls for the owner, and without that role the page shows
  // only a hint to sign in.
  return {
    'GET /api/provider': [['anyone'], servePage],
    'GET /api/provider/transactions': [['owner'], listTransactions],
    'POST /api/provider/transactions/:id': [['owner'], playCustomer],
    'POST /api/provider/connect': [['owner'], connectMethods],
  }
}
