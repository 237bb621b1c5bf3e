import type { CommandData, CommandType } from '../shared/engine/commands.ts'
import type { OWN_COMMANDS, OWN_COUNTS, OWN_MEMBERS, OWN_MONEY } from '../shared/wire/own-words.ts'

/**
 * Members that every shop server accepts in each command, at any depth of its data. The list is independent of what our
 * engine accepts now. A member that is neither here nor in `OWN_MEMBERS` doesn't compile.
 */

const DISCOUNT = 'type value name reasonId note id comp'
const REASON = 'reasonId reason note'
const LINE = `id itemId quantity variantId modifierIds discount price note ext negotiatedPrice choices engagementLineId code
  redeem unitId stepId accountId lotId ${DISCOUNT}`
const MONEY = 'methodId amount reference verified depositId code attemptId'
const PAYMENT = `${MONEY} part dueAt accountId balanceSeen routes tip proof label lineShares lineId quantity photos tags categoryId`
const GIVEN = `${MONEY} accountId issue`
const TICKET = `id name lines customerId discount storeId note diningOption createdAt updatedAt shiftId ticketId redeemedPoints
  ext customerGroupId orderTypeId externalRef ${LINE}`
const ACCOUNT = `id customerId label from to storeIds creditLimit limitPolicy termsDays overdraftToReceivable note parentId
  routes members categoryId accountId`
const COUNTED = 'lines itemId variantId quantity countedAt unitId entries'
const PROBLEM = 'id type note photos quantity itemId variantId'
const DOCUMENT = `id type status lines storeId fromStoreId toStoreId supplierId note photo reference taskId staffId createdAt
  updatedAt purchaseId invoiceId receiptIds charges allocation amount method dueDate invoiceNumber invoiceDate closeReason inputs saleId label
  itemId quantity counted variantId cost unitFactor unitName damaged serials`
const POOL = 'preset basis retention rounding includeUnsettled breakage training equalShare participants'
const PRESENTED = `businessName address phone taxNumber receiptHeader receiptFooter reviewUrl reviewTitle receiptTemplate paperWidth
  language logoHash`
/** Members of all rows of the shop's set-up. */
const ROW = `id createdAt updatedAt stock allocation amount choices compAmount cut deviceId discountPercent factor fixed from
  hidden host ingredient isDefault itemId maxPercent minQuantity nitku npwpd pb1 percent port purchasable quantity
  refundAmount roundMode roundTo sellable steps supplement tiers to unitId unitQuantity variantId widthDots name
  categoryId supplierId price cost sku barcode description color unit image imageUrl emoji sortOrder soldByWeight
  trackStock variablePrice active lowStockThreshold variants units packSize modifiers modifierGroupIds components
  taxIds stockByStore tags menu negotiable availability kind value allergens diet taxClass ext reorder type amountMode
  targets validityDays min max facial bearer address phone serviceChargeRate serviceChargeName ticketNames
  cashRounding cashRoundingMode maxCashDifference cashOutPhotoThreshold services dayStartsAt digestEnabled digestTime
  digestRecipients ticketsVisibleToAll maxDiscountPercent noSaleReasonRequired accountLimitPolicy accountTermsDays
  businessTermsDays billReprintRole billRequiredInStore refundRestockDefault pricesInclude taxRegistration
  receiptApprover accountVerifyName favorites ingredientOut outOfHours portionAlert tipsEnabled tipSuggestions
  tipsMode proofTags menuSuggest replenishFrom replenishMethod serviceChargeExempt rate included storeIds receiptLabel
  restricted key target printer copies printMode replaces zoneIds role pin pinHash pinSalt pinIterations email
  language storeRoles base permissions approvals permissionsVersion limits note points visits totalSpent groupId
  creditLimit limitPolicy termsDays leadTimeDays orderNote surchargePercent qrImage provider proofPhoto cash qris
  transfer priority customerGroupIds diningOptions days startTime endTime startDate endDate rule entries tierScope
  itemIds categoryIds selection options stationIds serviceCharge fee priceListId paymentMethodIds requires commission
  settlementCustomerId slipBanner`

const COMMANDS = {
  'account.close': 'id carryTo reason reasonId storeId accountId dueAt',
  'account.open': `kind ${ACCOUNT}`,
  'account.post': 'id accountId amount reference label categoryId source storeId shiftId dueAt note',
  'account.reopen': 'id reason reasonId',
  'account.settle': `id customerId accountId amount payments storeId shiftId note allocations reference saleId ${PAYMENT}`,
  'account.transfer': 'id fromAccountId toAccountId amount saleId reason reasonId dueAt storeId',
  'account.update': ACCOUNT,
  'account.writeoff': 'id accountId amount reason reasonId storeId',
  'availability.pause': 'storeId itemId variantId until',
  'availability.portions': 'storeId itemId variantId count',
  'availability.resume': 'storeId itemId variantId',
  'cash.move': 'id shiftId type amount note reasonId reason supplierId supplierName photos',
  'catalog.reorder': 'target storeId favorites ids categoryId itemId variantId',
  'deposit.refund': `id depositId amount payments storeId shiftId reason note ${GIVEN}`,
  'deposit.take': `id customerId amount payments storeId shiftId reference note engagementId ${PAYMENT}`,
  'document.save': DOCUMENT,
  'document.update': DOCUMENT,
  'drawer.open': 'id origin refId storeId shiftId reason note',
  'engagement.autocancel': 'id cause',
  'engagement.cancel': `id outcome reason reasonId keepAmount payments override saleId refundId storeId shiftId note ${GIVEN}`,
  'engagement.save': `id kind customerId pickupBy name phone storeId dueAt mode address lines note policyId deposit amount payments
    shiftId reference itemId variantId modifierIds quantity discount toOrder documentId ${DISCOUNT} ${PAYMENT}`,
  'engagement.status': 'id status reason reasonId',
  'entity.delete': 'id',
  'entity.import': `entity rows ${ROW}`,
  'entity.upsert': ROW,
  'items.barcodes': 'assignments itemId variantId barcode',
  'kitchen.send': 'ticketId stationId',
  'kitchen.status': 'id status',
  'plugins.configure': 'id config storeId',
  'plugins.disable': 'id storeId',
  'plugins.enable': 'id storeId',
  'prepaid.adjust': 'id customerId accountId code lotId amount expiresAt reason note units',
  'prepaid.batch': 'id itemId accountId codes price methodId storeId shiftId note limitOverride',
  'prepaid.expire': 'id',
  'prepaid.issue': `id customerId code topUp amount payments expiresAt storeId shiftId note ${PAYMENT}`,
  'print.reprint': 'saleId copyIndex',
  'production.message': 'stationIds text ticketId storeId',
  'production.printed': 'orderId ok transport error',
  'production.release': 'ticketId lineIds',
  'production.reprint': 'orderId',
  'production.send': 'ticketId mode release hold allergy allergens note saleId',
  'receipt.email': 'saleId to',
  'receipt.issue': `saleId presentation ${PRESENTED}`,
  'receipt.whatsapp': 'saleId phone',
  'restaurant.table.merge': 'id targetId storeId expectedRevisions',
  'restaurant.table.move': 'id toTableId storeId keep expectedRevision',
  'restaurant.table.save': 'id storeId zoneId name capacity sortOrder active',
  'restaurant.zone.save': 'id storeId name sortOrder active',
  'sale.archive': `id type originalSaleId storeId customerId staffId staffName at lines payments note diningOption reason
    loyaltyEarned redeemedPoints source system ref device itemId variantId lineId name variantName sku quantity unitPrice subtotal
    discount taxes costTotal taxId rate amount included methodId surcharge`,
  'sale.complete': `id lines customerId discount payments storeId shiftId ticketId number voidReason limitOverride tipStaff
    offlineAt note diningOption redeemedPoints pricedAt ext customerGroupId orderTypeId externalRef engagementId staffId
    ${LINE} ${PAYMENT} ${REASON}`,
  'sale.paymentProof': 'id saleId payment action photos photoRef label tags',
  'sale.refund': `id saleId lines payments reason reasonId void shiftId note refundTip lineId itemId quantity restock ${GIVEN}`,
  'sale.repay': `id saleId payments reason reasonId note ${PAYMENT}`,
  'sale.setCustomer': 'id saleId customerId',
  'sale.tip': 'id saleId methodId amount staff note shiftId staffId',
  'settings.chargesPreset': 'storeId mode serviceChargeRate pb1Rate',
  'settings.update': `currency businessName loyaltyRate receiptFooter receiptHeader address phone taxNumber allowNegativeStock blindClose
    showExpectedAtClose cashDenominations utcOffsetMinutes lowStockThreshold requireShift personalShifts receiptTemplate
    reviewUrl reviewTitle timeZone pointsValue logoDataUrl autoPrint printerName printerType printerAddress printerPort
    paperWidth receiptLanguage businessType onboarding orders prepaid giftcards costing enabled layaway layawayDays
    leadDays reserveStock unpaidCancelHours policies defaultPolicyId id name deposit required refundWindowHours
    beforeWindow afterWindow noShow autoRedeem storeCredit rechargeBonus expiryMonths offlineLimit dataVersion config
    stores type value min outcome percent`,
  'shift.close': 'id actualCash note denominations counts differenceReason value count methodId actual',
  'shift.open': 'id storeId staffId startingCash note',
  'staff.clock.breakEnd': 'storeId',
  'staff.clock.breakStart': 'storeId',
  'staff.clock.config': 'selfie plannedStart lateGraceMinutes',
  'staff.clock.correct': 'entryId reason void clockIn clockOut breaks storeId id staffId start end deviceId',
  'staff.clock.in': 'storeId id photos',
  'staff.clock.out': 'storeId',
  'staff.config.update': `settings stockOpsEnabled inventoryEnabled receptionEnabled transfersEnabled activityEnabled freeCountEnabled
    recountEnabled freeReceptionEnabled receptionPhotoRequired transfersRequireApproval activityLoginAlert stockOpsTypes
    stockOpsReasons anomalyTypes transferRoutes code label photo reason note requesterStoreId sourceStoreId`,
  'staff.count.session': 'id storeId title scope itemIds categoryIds recount excludeStaffId assigneeId note mode',
  'staff.count.submit': `id storeId sessionId taskId area note photos ${COUNTED}`,
  'staff.delivery.expect': `id storeId supplierId supplierName reference dueAt note purchaseId ${COUNTED}`,
  'staff.delivery.submit': `id storeId source origin supplierId supplierName expectedId reference anomalies photos note taskId
    ${COUNTED} ${PROBLEM}`,
  'staff.document.review': 'id decision note uncounted',
  'staff.stockop.submit': `id storeId opType photos reason note taskId ${COUNTED}`,
  'staff.task.complete': 'id storeId note photos',
  'staff.transfer.approve': `id note ${COUNTED}`,
  'staff.transfer.cancel': 'id note',
  'staff.transfer.receive': `id storeId photos anomalies note ${COUNTED} ${PROBLEM}`,
  'staff.transfer.request': `id storeId sourceStoreId note photos origin basis ${COUNTED}`,
  'staff.transfer.ship': `id storeId note photos ${COUNTED}`,
  'statement.email': 'accountId from to recipient',
  'stock.adjust': 'itemId storeId quantity variantId reason reasonId',
  'stock.cost.correct': 'itemId variantId storeId unitCost reason documentId',
  'stock.rules.set': 'storeId rules itemId variantId min max',
  'stock.transfer': 'fromStoreId toStoreId note lines itemId quantity variantId',
  'task.complete': 'id note photo',
  'task.save': 'id title description assignedTo assigneeId dueAt dueDate photo storeId status note',
  'team.commission.pay': 'id storeId reference',
  'team.commission.rule': `id name effectiveFrom active staffIds roles storeIds itemIds categoryIds basis type value tiers
    tierMode from`,
  'team.commission.validate': 'id storeId from to fingerprint adjustments note staffId amount reason',
  'team.commission.void': 'id storeId reason',
  'team.pool.validate': `id storeId from to fingerprint note ${POOL} staffId points coefficient days hours exclude`,
  'team.pool.void': 'id storeId reason',
  'ticket.bill': 'ticketId revision total',
  'ticket.claim': 'id minutes release storeId',
  'ticket.delete': `id voidReason ${REASON}`,
  'ticket.lines.add': `id lines storeId name customerId diningOption note ext shiftId orderTypeId ${LINE}`,
  'ticket.merge': 'ids targetId',
  'ticket.pay':
    'id ticketId storeId methodId amount tendered reference verified payer lineShares shiftId attemptId lineId quantity',
  'ticket.refundPayment': 'id paymentId methodId reason shiftId storeId',
  'ticket.save': `voidReason expectedRevision ${TICKET} ${REASON}`,
  'ticket.split': 'id newId name expectedRevision lineIds lines lineId quantity',
  'ticket.unbill': 'ticketId reason',
  'training.configure': 'storeId enabled printKitchen',
  'training.start': 'id storeId',
  'training.stop': 'id storeId tickets sales refunds total',
  'value.adjust': 'id customerId accountId code lotId amount expiresAt reason note units',
  'value.expire': 'id',
} as const

type JoinedLines<Text extends string> = Text extends `${infer Before}\n${infer After}`
  ? JoinedLines<`${Before} ${After}`>
  : Text
type Words<Text, Found = never> = Text extends `${infer First} ${infer Rest}`
  ? Words<Rest, Found | First>
  : Found | Text
/** Leaves out index signatures, such as the ids of a map. */
type KnownKeys<Row> = Row extends unknown
  ? keyof { [Name in keyof Row as string extends Name ? never : Name]: 1 }
  : never
type DeepKeys<Value, Depth extends 1[] = []> = Depth['length'] extends 6
  ? never
  : Value extends ReadonlyArray<infer Row>
    ? DeepKeys<Row, [...Depth, 1]>
    : Value extends object
      ? KnownKeys<Value> | { [Name in keyof Value]-?: DeepKeys<Value[Name], [...Depth, 1]> }[keyof Value]
      : never

type OwnMembers<Type> = Type extends keyof typeof OWN_MEMBERS ? (typeof OWN_MEMBERS)[Type][number] : never
type PlainMembers<Type> = Type extends keyof typeof COMMANDS ? Words<JoinedLines<(typeof COMMANDS)[Type]>> : never
type OmitKeys<Row, Names> = Row extends unknown ? { [Name in keyof Row as Exclude<Name, Names>]: Row[Name] } : never
/** Members that types name and no command sends. */
type StoredOnly = 'deleted' | 'lastVisitAt' | 'reorderPoint'
type Unlisted = {
  [Type in Exclude<CommandType, (typeof OWN_COMMANDS)[number]>]:
    | Exclude<
        DeepKeys<OmitKeys<CommandData<Type>, OwnMembers<Type>>>,
        | PlainMembers<Type>
        | StoredOnly
        | (typeof OWN_MONEY | typeof OWN_COUNTS)[number]
        | (Type extends 'entity.import' ? OwnMembers<'entity.upsert'> : never)
      >
    | Extract<OwnMembers<Type>, PlainMembers<Type>>
}
/**
 * An error here names the members that are in neither list, or in both. Members of rows inside the data need a list of
 * their own, such as `OWN_COUNTS`, in `Unlisted` and in `toPlainCommand`.
 */
const unlisted: { [Type in keyof Unlisted as [Unlisted[Type]] extends [never] ? never : Type]: Unlisted[Type] } = {}

export const splitWords = (text: string): readonly string[] => text.split(/\s+/)
/** Members by command type. */
export const PLAIN_WORDS: ReadonlyMap<string, readonly string[]> = new Map(
  Object.entries({ ...COMMANDS, ...unlisted }).map(([type, text]) => [type, splitWords(text)]),
)
/** Commands that a till may send for another one. Every other comes from its own till only. */
export const PLAIN_CARRIED =
  splitWords(`ticket.save ticket.lines.add ticket.claim ticket.delete ticket.split ticket.merge
  kitchen.send kitchen.status production.send restaurant.table.move restaurant.table.merge`)
