/*
 * Puts the server's subjects together in three lists: routes, repeated jobs and reports. Each list
 * is made of what the subject modules export, so that its caller needn't know them. The route list
 * is more than a collection: some subjects need the same helper object, so these helpers are made
 * first, once per call, and handed to the routes that share them. Sessions, incidents and the till
 * window come from the caller; jobs get the shop and the incidents at each run.
 */
import type { Routes } from '../call.ts'
import type { Shop } from '../shop.ts'
import type { TillWindow } from '../window.ts'
import { accountSignInRoutes, createAccountSignIn } from './access/account-sign-in.ts'
import { createFailedSignIns } from './access/failed-sign-ins.ts'
import { invitationRoutes } from './access/invitations.ts'
import { accountRoutes } from './access/office-accounts.ts'
import { portalRoutes } from './access/portal.ts'
import { type Sessions, sessionRoutes } from './access/sessions.ts'
import { grantRoutes } from './access/staff-grants.ts'
import { createTwoFactor, twoFactorRoutes } from './access/two-factor.ts'
import { bootstrapRoutes } from './bootstrap.ts'
import { createChangeAuthors } from './change-authors.ts'
import { commandRoutes } from './commands.ts'
import { customerSearchRoutes } from './customer-search.ts'
import { deviceRoutes } from './devices.ts'
import { displayRoutes } from './displays.ts'
import { historyRoutes } from './history.ts'
import type { Incidents } from './incidents.ts'
import { mediaRoutes } from './media.ts'
import { menuImportRoutes } from './menu-import.ts'
import { cancelUnpaid, orderRoutes } from './orders.ts'
import { sendDigests, sendDocuments } from './outgoing-mail.ts'
import { paymentRoutes } from './payments.ts'
import { prepaidReports, prepaidRoutes } from './prepaid.ts'
import { receivableReports } from './receivables.ts'
import { createRefusals, refusalRoutes } from './refusals.ts'
import { relayRoutes } from './relay.ts'
import { digestRoutes, type Reports, salesReports } from './reports.ts'
import { setupRoutes } from './setup.ts'
import { stockReports, stockRoutes } from './stock.ts'
import { taxRoutes } from './tax/tax.ts'
import { teamReports, teamRoutes } from './team.ts'
import { transferRoutes } from './transfers.ts'

/** The routes of all subjects. A new subject adds its line. */
export function subjectRoutes(
  shop: Shop,
  windowOf: TillWindow,
  sessions: Sessions,
  incidents: Incidents,
): readonly Routes[] {
  // One object for the sign-in and for the two-factor routes, so that both work with whatever it
  // holds.
  const twoFactor = createTwoFactor(shop)
  // Goes to account sign-in, the sessions and two-factor alike, rather than one object for each of
  // them.
  const failedSignIns = createFailedSignIns(shop)
  const changeAuthors = createChangeAuthors(shop)
  // Given to the command and relay routes. `refusalRoutes` gets only the shop, so it can't read
  // anything held in this object alone.
  const refusals = createRefusals(shop)
  // Needs two of the objects above, so it comes after them. The account and portal routes use this
  // one sign-in.
  const signIn = createAccountSignIn(shop, twoFactor, failedSignIns)
  return [
    accountRoutes(shop),
    accountSignInRoutes(shop, signIn),
    bootstrapRoutes(shop, windowOf, changeAuthors),
    commandRoutes(shop, refusals, changeAuthors),
    deviceRoutes(shop, incidents, sessions),
    digestRoutes(shop, incidents),
    displayRoutes(shop),
    grantRoutes(shop),
    historyRoutes(shop),
    invitationRoutes(shop),
    mediaRoutes(shop),
    menuImportRoutes(shop),
    orderRoutes(shop),
    paymentRoutes(shop),
    portalRoutes(shop, signIn),
    prepaidRoutes(shop),
    refusalRoutes(shop),
    relayRoutes(shop, refusals),
    sessionRoutes(shop, sessions, failedSignIns),
    setupRoutes(shop),
    customerSearchRoutes(shop),
    stockRoutes(shop),
    taxRoutes(shop),
    teamRoutes(shop),
    transferRoutes(shop),
    twoFactorRoutes(shop, twoFactor, sessions, failedSignIns),
  ]
}

/** Jobs that run about once a minute. */
export const subjectJobs: ReadonlyArray<(shop: Shop, incidents: Incidents) => void> = [
  cancelUnpaid,
  sendDocuments,
  sendDigests,
]

/** The reports of `/api/reports?kind=…`. */
export const subjectReports = (shop: Shop): readonly Reports[] => [
  prepaidReports(shop),
  receivableReports(shop),
  salesReports(shop),
  stockReports(shop),
  teamReports(shop),
]
