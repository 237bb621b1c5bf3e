import '../../ui/styles/fonts.css'
import '../../ui/styles/tokens.css'
import '../../ui/styles/base.css'
import '../../ui/styles/controls.css'
import '../../ui/styles/fields.css'
import '../../ui/styles/lists.css'
import '../../ui/styles/sheets.css'
import '../../ui/styles/display.css'
import { appRoot } from '../app-root.ts'
import { createBridge } from '../hardware/bridge.ts'
import { createOffline, registerDisplayWorker } from '../updates/register-worker.ts'
import { startCustomerDisplay } from './page.ts'

/** A separate page, so that a customer's phone doesn't load the whole till. */

const bridge = createBridge()
const server = bridge.native() ? (bridge.config().apiUrl ?? '') : appRoot()

const isAtRest = startCustomerDisplay(server.replace(/\/$/, ''))
if (!bridge.native()) {
  registerDisplayWorker().catch(() => undefined)
  // Nobody locks a display, so it takes a newer release between two customers.
  createOffline().afterRender(isAtRest)
}
