/*
 * Checks customers' accounts in two forms, the statement on paper and the saved file, against what
 * the guests remember. `opens` gives some customers a debt from last month. At the end `reads`
 * visits the accounts with a tab, where `statement` and `entries` bring both papers into the shape
 * of `Told`, to be compared with the guests' own sums and with each other. What is owed is
 * positive here, while `kept` and `moves` hold debts as negative amounts.
 */
import type { AccountPost } from '../../../shared/accounts/rows.ts'
import { sum } from '../../../shared/core/money.ts'
import { customerAccountId } from '../../../shared/value/account.ts'
import type { Fault } from '../books.ts'
import type { Cashier } from '../cashier.ts'
import type { Feature } from '../feature.ts'
import { signedIn } from '../hand.ts'
import type { House } from '../house.ts'

/** Regulars get a statement of what they owe, and the bookkeeper the same as a file: both say what they know themselves. */

const MONTH = '2026-03'
const LAST_MONTH = '2026-02-20T09:00:00.000Z'
const [OPENING, CLOSING] = ['Opening balance', 'Balance due']
/**
 * Takes a hyphen or a true minus sign, and only an amount that ends its line: “-Rp 12.000”
 * matches, “Rp 12.000 paid” doesn't.
 */
const AMOUNT = /[-−]?\s?Rp\s[\d.]+$/

/** The amounts in the last column of the paper, and the words before them. */
function amountsIn(text: string): Array<{ words: string; amount: number }> {
  const lines = text.split('\n')
  // The row of dashes tells how wide the paper is. Only a line of exactly that length can hold an
  // amount of the last column; without such a row, nothing is found.
  const width = lines.find((line) => /^-+$/.test(line))?.length
  return lines.flatMap((line) => {
    const [amount] = (line.length === width && AMOUNT.exec(line)) || []
    return amount ? { words: line.replace(AMOUNT, '').trim(), amount: signedIn(amount) } : []
  })
}

/**
 * The order of the keys counts: `reads` compares these as JSON text, so whoever builds one must
 * keep opening, lines, closing.
 */
interface Told {
  opening: number
  lines: number[]
  closing: number
}
const closingOf = ({ opening, lines }: Omit<Told, 'closing'>) => opening + sum(lines, (amount) => amount)

/** What the statement of this month says. */
export async function statement({ see, type, opens, page }: Cashier, id: string): Promise<Told> {
  await opens(`[data-action="tf-statement"][data-id="${id}"]`, () => see('.paper-columns'))
  if (see(`#modal-root [name="month"] [value="${MONTH}"]`)) await type('#modal-root [name="month"]', MONTH)
  // Of a receipt that was partly paid, the paper names the whole before the part.
  const paper = amountsIn(page().document.querySelector('.paper-columns')?.textContent ?? '')
  const all = paper.filter(({ words }) => !words.endsWith('part of'))
  const named = (one: string) => all.find(({ words }) => words === one)?.amount ?? 0
  const end = all.findIndex(({ words }) => words === CLOSING)
  // Only what stands above the balance due is a line of the month, and the opening balance is told
  // apart from it.
  const lines = all.slice(0, end).flatMap(({ words, amount }) => (words === OPENING ? [] : amount))
  return { opening: named(OPENING), lines, closing: named(CLOSING) }
}

/** What its file says of last month and of this one. */
async function entries({ saves }: Cashier, button: string): Promise<Told> {
  const rows = await saves(button)
  // Times are compared as text: “2026-02-20T…” sorts before “2026-03”, and “2026-03-01T…” after
  // it. A row without a time counts as earlier, and so goes into the opening.
  const amounts = (isIts: (at: string) => boolean) =>
    rows.flatMap(({ at = '', amount }) => (isIts(at) ? Number(amount) : []))
  const opening = sum(
    amounts((at) => at < MONTH),
    (amount) => amount,
  )
  const lines = amounts((at) => at >= MONTH)
  return { opening, lines, closing: closingOf({ opening, lines }) }
}

export const statements: Omit<Feature, 'odds'> = {
  /** Some owed something before. */
  opens({ state, ways, kept }, draw) {
    // The way to pay by tab must be there already, so whatever adds it has to open first.
    if (!ways.some(({ id }) => id === 'tab')) return
    const owing = state.customers.filter(() => draw.chance(0.3))
    state.valueReceipts = owing.map(({ id, name }): AccountPost => {
      const amount = (1 + draw.below(90)) * 1_000
      // The same debt with both signs: 5.000 owed is -5000 here and 5000 in the post below.
      kept.set(`tab ${id}`, -amount)
      const account = { accountId: customerAccountId(id), accountName: name, postedTo: customerAccountId(id) }
      const store = { storeId: 'main', storeName: 'Main', shiftId: null }
      const words = { reference: `old ${id}`, label: 'Catering', source: '', note: '' }
      const balance = { balanceBefore: 0, balanceAfter: amount, dueAt: null }
      const trace = { actor: 'owner', deviceId: 'office', at: LAST_MONTH }
      const rest = { ...store, ...words, ...balance, ...trace }
      return { id: `old-${id}`, type: 'ACCOUNT_POST', ...account, customerId: id, amount, payments: [], ...rest }
    })
  },
  async *reads(house: House, manager: Cashier): AsyncGenerator<Fault> {
    const { shop, guests } = house
    const { goTo, leave, opens, see } = manager
    const owing = [...guests.kept].flatMap(([whose]) => (whose.startsWith('tab ') ? whose : []))
    if (!owing.length) return
    await goTo('accounts')
    for (const whose of owing) {
      const lines = guests.moves.flatMap((row) => (row.whose === whose ? -row.amount : []))
      const opening = -(shop.kept.get(whose) ?? 0)
      const own: Told = { opening, lines, closing: closingOf({ opening, lines }) }
      const id = customerAccountId(whose.slice('tab '.length))
      const file = `[data-action="folio-csv"][data-id="${id}"]`
      await leave()
      await opens(`[data-action="folio-open"][data-id="${id}"]`, () => see(file))
      const papers = { file: await entries(manager, file), statement: await statement(manager, id) }
      for (const [paper, told] of Object.entries(papers)) {
        // Where nothing happened this month, it tells what is owed since when.
        const due = paper === 'file' || lines.length ? own : { ...own, opening: 0, lines: [opening] }
        // On calm evenings each line must agree. With 5000 from before and no moves, the statement
        // has to say opening 0, lines [5000], closing 5000, and the file opening 5000 and no
        // lines. On others, a paper need only add up in itself.
        if (shop.isCalm ? JSON.stringify(told) !== JSON.stringify(due) : told.closing !== closingOf(told))
          yield { kind: `the ${paper} of an account is off`, detail: `${whose}: ${JSON.stringify([told, due])}` }
      }
      // The file's closing is summed from its rows and the statement's is read as printed, so this
      // holds one against the other on any evening.
      if (papers.file.closing !== papers.statement.closing)
        yield { kind: 'a statement and its file differ', detail: `${whose}: ${JSON.stringify(papers)}` }
    }
  },
}
