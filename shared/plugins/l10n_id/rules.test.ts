/*
 * Pins the plugin's effect on prices, receipts, tax scales and the daily summary, mostly with
 * worked amounts. Cases start from a small shop in memory: `restaurant` for a taxed store with a
 * service charge, or `shop` for a barer one. Some go through the shared pricing, receipt and
 * digest code, and '../index.ts' is imported for its side effects; others call the functions of
 * rules.ts and scales.ts directly. One soup costs 115,500 with both charges, so a change to the
 * helper's price or rates moves many expected amounts.
 */
import { describe, expect, it } from 'vitest'
import { documentSections } from '../../documents/sections.ts'
import type { ReceiptRow } from '../../receipts/rows.ts'
import { computeDigest } from '../../reports/digest.ts'
import { computeBasket } from '../../sale/basket.ts'
import type { Tax } from '../../schemas/catalogue.ts'
import type { State } from '../../state/model.ts'
import { command, item, refusal, run, shop } from '../../testing/shop.ts'
import '../index.ts'
import { assertNoOrderTaxExemption, baseExample, thresholdSection } from './rules.ts'
import { assertScales, type ScaleTable, scaleCommands, scaleOn, scaleProposal } from './scales.ts'

const restaurant = (config: object = {}, enabled = true): State => {
  const state = shop({
    items: [item('soup', 100_000, { taxClass: 'food_beverage' })],
    taxes: [{ id: 'pb1', name: 'PB1', rate: 10, kind: 'order', taxClass: 'food_beverage' }],
    settings: { taxNumber: '01.234', plugins: { l10n_id: { enabled, config } } } as unknown as State['settings'],
  })
  // The 5% service charge is what makes the tax base matter: the tax is 10% of 105,000 or of
  // 100,000.
  return { ...state, stores: state.stores.map((store) => ({ ...store, serviceChargeRate: 5 })) }
}
const priced = (state: State) => computeBasket(state, { lines: [{ itemId: 'soup', quantity: 1 }] })

describe('prices with the plugin l10n_id', () => {
  it('stay the same until the owner excludes service from the tax base', () => {
    // Without settings of its own the plugin leaves service in the base, and `orderCharges` hands
    // back the charges it was given.
    expect(priced(restaurant())).toEqual(priced(restaurant({}, false)))
    const outside = priced(restaurant({ serviceInBase: 'no' }))
    // Service is 5% of 100,000, and the tax 10% of 100,000 instead of 105,000, so the total is
    // 115,000 and not 115,500.
    expect(outside).toMatchObject({ serviceCharge: 5_000, tax: 10_000, total: 115_000, serviceInTaxBase: false })
  })

  it('are shown for both tax bases in an example', () => {
    expect(baseExample(restaurant(), 'main')).toMatchObject({
      yes: { service: 5_000, tax: 10_500, total: 115_500 },
      no: { service: 5_000, tax: 10_000, total: 115_000 },
    })
    const state = restaurant()
    const included = { ...state, stores: state.stores.map((store) => ({ ...store, pricesInclude: 'all' as const })) }
    // The price already holds both charges, so the total stays 100,000 and the net price gives
    // way. With service in the base the divisor is 1.05 × 1.10 = 1.155: net 86,580, service 4,329,
    // tax 9,091. Without it the divisor is 1.15, which gives service 4,348 and tax 8,696.
    expect(baseExample(included, 'main')).toMatchObject({
      yes: { service: 4_329, tax: 9_091, total: 100_000 },
      no: { service: 4_348, tax: 8_696, total: 100_000 },
    })
    expect(baseExample(shop(), 'main')).toBeNull()
  })

  it('can’t omit a regional tax because of the order type', () => {
    const state = restaurant()
    const { lines } = priced(state)
    // Stands for an order type that dropped the taxes: the lines keep their class but carry no tax
    // details.
    const untaxed = lines.map((line) => ({ ...line, taxDetails: [] }))
    const check = (sold: typeof lines) =>
      refusal(() => assertNoOrderTaxExemption(state, { id: 'main' }, sold, { id: 'away' }))
    expect(check(lines)).toContain('passed')
    expect(check(untaxed)).toContain('TAX_ORDER_EXEMPTION_FORBIDDEN')
    state.taxes.push({ id: 'hotel', name: 'Hotel', rate: 10, kind: 'order', taxClass: 'hotel' })
    state.items = [item('soup', 100_000, { taxClass: 'food_beverage', taxIds: ['hotel'] })]
    // The item is of the food class but ticked for the hotel tax. An order tax on the line is
    // enough, whichever class it has.
    expect(check(priced(state).lines)).toContain('passed')
    state.taxes.push({ id: 'motel', name: 'Motel', rate: 10, kind: 'order', taxClass: 'hotel' })
    expect(check(priced(state).lines)).toContain('passed')
  })
})

describe('receipts with the plugin l10n_id', () => {
  // Reduces the sections to their kind and printed lines, and keeps those of the plugin. The
  // fields of `sale` come last, so they can override the type.
  const sectionsOf = (state: State, sale: object) =>
    documentSections(state, 'receipt', { type: 'SALE', storeId: 'main', lines: [], ...sale } as unknown as ReceiptRow)
      .map(({ kind, ...row }) => ('lines' in row ? [kind, ...(row.lines as string[])] : [kind]))
      .filter(([kind]) => kind?.startsWith('l10n_id.'))
  // With no `kind`, the row counts as VAT in `ppnRows`, not as an order tax.
  const vat = (included: boolean) => ({ taxDetails: [{ taxId: 'ppn', rate: 11, included, amount: 1_100 }] })

  it('show the required stamp duty and the VAT', () => {
    const stamp = ['l10n_id.meterai', 'Bea meterai diperlukan (e-meterai Rp 10.000)']
    // The limit is exclusive: a total of exactly 5,000,000 needs no stamp, one rupiah more does.
    expect(sectionsOf(restaurant(), { total: 5_000_000 })).toEqual([])
    expect(sectionsOf(restaurant(), { total: 5_000_001 })).toEqual([stamp])
    expect(sectionsOf(restaurant(), { total: 5_000_001, type: 'REFUND' })).toEqual([])
    // Two amounts of 1,100 under one tax id become one row of 2,200. The NPWP comes from the
    // shop's `taxNumber`, as this config sets no `npwp`.
    expect(sectionsOf(restaurant({ pkp: true }), { total: 11_100, lines: [vat(false), vat(false)] })).toEqual([
      ['l10n_id.ppn', 'Faktur Pajak Sederhana', 'NPWP 01.234', 'PPN 11%: Rp 2.200'],
    ])
  })
})

describe('regional tax scales', () => {
  it('apply from their effective day on', () => {
    expect(scaleOn('gianyar', '2023-12-31')).toBeNull()
    // Days are compared as text, where '2024-1-1' would sort after '2024-01-01', so an unpadded
    // day finds no scale.
    expect(scaleOn('gianyar', '2024-1-1')).toBeNull()
    // A name that plain objects inherit must not be taken for a regency.
    expect(scaleOn('constructor', '2025-01-01')).toBeNull()
    expect(scaleOn('gianyar', '2024-01-01')).toMatchObject({ threshold: 5_000_000, next: null })
  })

  it('propose taxes, and create uncertain ones only if they are chosen', () => {
    const proposed = (regency: string, state: State = shop({ taxes: [] })) =>
      scaleProposal(state, { regency, day: '2026-01-01', storeId: 'main' })
    const ids = (regency: string, classes?: string[]) =>
      scaleCommands(shop({ taxes: [] }), proposed(regency), classes && { classes }).map((tax) => tax.id)
    // Badung's known rates, food and hotel, are both unconfirmed, so nothing is created unasked.
    expect(ids('badung')).toEqual([])
    expect(proposed('badung')?.unknown).toEqual(['entertainment', 'activity'])
    expect(ids('mataram')).toEqual(['pbjt-food-beverage', 'pbjt-entertainment'])
    expect(ids('mataram', ['hotel'])).toEqual(['pbjt-hotel'])

    const state = restaurant()
    // PB1 already has the rate of 10 but no receipt label, so it is updated in place and keeps its
    // id and name.
    const [tax] = scaleCommands(state, proposed('denpasar', state), { classes: ['food_beverage'] })
    expect(tax).toMatchObject({ id: 'pb1', name: 'PB1', receiptLabel: 'PBJT Makanan & Minuman' })
    const applied = run(state, { ...command('entity.upsert', { ...tax }), entity: 'taxes' })
    expect(proposed('denpasar', applied)?.rows[0]?.action).toBe('same')

    // This tax has no class. It is matched by its rate of 10 and given the class, instead of a
    // second food tax being created.
    const byHand = shop({ taxes: [{ id: 'own', name: 'PB1', rate: 10, kind: 'pb1' }] })
    const [ownTax] = scaleCommands(byHand, proposed('denpasar', byHand))
    expect(ownTax).toMatchObject({ id: 'own', taxClass: 'food_beverage' })
  })

  it('leave the rate of stores in other regions as it is', () => {
    const spa: Tax = { id: 'spa', name: 'Spa', rate: 40, kind: 'order', taxClass: 'entertainment' }
    const stores = ['denpasar', 'mataram', 'ampenan'].map((id) => ({ id, name: id, active: true }))
    const state = shop({ taxes: [spa], stores })
    const proposal = scaleProposal(state, { regency: 'mataram', day: '2026-01-01', storeId: 'mataram' })
    // Ampenan is neither the chosen store nor listed in `elsewhere`, so it moves to the new rate
    // along with Mataram.
    const choice = { classes: ['entertainment'], storeId: 'mataram', elsewhere: ['denpasar'] }
    expect(scaleCommands(state, proposal, choice)).toMatchObject([
      { id: 'spa', rate: 40, storeIds: ['denpasar'] },
      { id: 'pbjt-entertainment', rate: 60, storeIds: ['mataram', 'ampenan'] },
    ])
  })

  it('are refused with exemptions, unknown keys or unordered days', () => {
    // Lacks `serviceInBase`, which `table` adds to the first version. Used again as a later
    // version, it repeats the first day and is refused for that before the missing field is looked
    // at.
    const version = { from: '2024-01-01', rates: {}, threshold: { value: null, confirm: true } }
    const table = (more: object, ...later: object[]) => {
      const first = { ...version, serviceInBase: { value: true, confirm: false }, ...more }
      return { x: { name: 'X', versions: [first, ...later] } } as unknown as ScaleTable
    }
    expect(refusal(() => assertScales(table({ exemptTakeaway: true })))).toContain('TAX_ORDER_EXEMPTION_FORBIDDEN')
    expect(refusal(() => assertScales(table({ note: '' })))).toContain('unknown key note')
    expect(refusal(() => assertScales(table({}, version)))).toContain('increasing effective days')
  })

  it('add a notice to the daily summary when the monthly turnover reaches the threshold', () => {
    const told = (turnover: number, day = '2026-03-02', thresholdAlert = true) => {
      const state = restaurant({ regency: 'gianyar', thresholdAlert })
      return thresholdSection(state, { storeId: 'main', day, turnover, lang: 'en' })
    }
    expect(told(5_000_000)?.lines[0]).toContain('Turnover March 2026: Rp 5.000.000')
    expect([told(4_999_999), told(5_000_000, '2023-12-31')]).toEqual([null, null])
    expect(told(5_000_000, undefined, false)).toBeNull()
    const sold = (quantity: number) => {
      const payments = [{ methodId: 'cash', amount: quantity * 115_500 }]
      const sale = command('sale.complete', { lines: [{ itemId: 'soup', quantity }], payments })
      const digest = computeDigest(run(restaurant({ regency: 'gianyar' }), sale), {
        storeId: 'main',
        day: '2026-03-02',
      })
      return 'sections' in digest ? digest.sections?.length : 0
    }
    // 43 × 115,500 = 4,966,500 stays below 5,000,000, while 44 × 115,500 = 5,082,000 passes it.
    // The turnover must include service and tax for this, since 44 bare prices come to 4,400,000.
    expect([sold(43), sold(44)]).toEqual([0, 1])
  })
})
