import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { delimiter, dirname, join } from 'node:path'
import { type Browser, type BrowserContext, type BrowserContextOptions, chromium } from 'playwright-core'

/** Finds, installs and starts a browser for tests and measurements: any that is built on Chromium. */

const COMMANDS = [
  // Draws the same pages without a window, with a fifth less work.
  'chromium-headless-shell',
  ...['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'],
  ...['microsoft-edge', 'microsoft-edge-stable', 'brave-browser', 'chrome.exe', 'msedge.exe'],
]
/** Browsers that aren't found by a command. */
const APPLICATION_PATHS = [
  ...['Google Chrome', 'Chromium', 'Microsoft Edge'].map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`),
  ...[process.env.PROGRAMFILES, process.env['PROGRAMFILES(X86)'], process.env.LOCALAPPDATA].flatMap((folder) =>
    folder ? ['Google/Chrome', 'Microsoft/Edge'].map((name) => join(folder, name, 'Application')) : [],
  ),
].flatMap((path) => (path.endsWith('Application') ? [join(path, 'chrome.exe'), join(path, 'msedge.exe')] : path))

/** Prefers the path in `CHROMIUM`. If the system has no browser, Playwright's own one is used. */
function findSystemBrowser(): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter)
  const commands = COMMANDS.flatMap((name) => folders.map((folder) => join(folder, name)))
  return process.env.CHROMIUM || [...commands, ...APPLICATION_PATHS].find((path) => existsSync(path))
}

const run = (command: string, ...args: string[]) => spawnSync(command, args, { stdio: ['ignore', 'ignore', 'inherit'] })

/**
 * Installs a browser on a machine that has none: from the system's packages if it may, else by Playwright's download.
 */
export function ensureChromium(): void {
  if (findSystemBrowser() || existsSync(chromium.executablePath())) return
  console.log('Installing Chromium…')
  if (process.getuid?.() === 0 && run('apt-get', 'update', '-qq').status === 0) {
    // The whole browser too: people look at a page in it.
    for (const name of ['chromium', 'chromium-headless-shell']) run('apt-get', 'install', '-y', '-qq', name)
    if (findSystemBrowser()) return
  }
  const playwright = dirname(createRequire(import.meta.url).resolve('playwright-core/package.json'))
  if (run(process.execPath, join(playwright, 'cli.js'), 'install', 'chromium').status === 0) return
  // The runner of the tests can't print what is thrown before the first of them.
  console.error('The stories need a browser: install Chromium, or name one in CHROMIUM')
  process.exit(1)
}

function launchOptions() {
  const executablePath = findSystemBrowser()
  return executablePath ? { executablePath } : {}
}

/**
 * A full browser loads pages for its address bar, which is half of its work and never seen here. This list replaces
 * Playwright's; its last three entries come from there, since they affect pages.
 */
const DISABLED_FEATURES = [
  ...['WebUIOmniboxPopup', 'WebUIOmniboxAimPopup', 'SpareRendererForSitePerProcess'],
  ...['HttpsUpgrades', 'HttpsFirstBalancedModeAutoEnable', 'MediaRouter'],
]

export const launchChromium = (args: string[] = []): Promise<Browser> =>
  chromium.launch({ ...launchOptions(), args: [`--disable-features=${DISABLED_FEATURES.join(',')}`, ...args] })

/** Starts a browser that keeps its data in a folder, as a device does while it is off. */
export const launchDevice = (folder: string, device: BrowserContextOptions): Promise<BrowserContext> =>
  chromium.launchPersistentContext(folder, { ...launchOptions(), ...device })
