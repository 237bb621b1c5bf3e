import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { delimiter, dirname, join } from 'node:path'
import { type Browser, type BrowserContext, type BrowserContextOptions, chromium } from 'playwright-core'

/** The browser that plays what people do: any that is built on Chromium. */

const COMMANDS = [
  // Draws the same pages without all that belongs to a window: a fifth less work.
  'chromium-headless-shell',
  ...['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'],
  ...['microsoft-edge', 'microsoft-edge-stable', 'brave-browser', 'chrome.exe', 'msedge.exe'],
]
/** Where browsers stand that no command starts. */
const ELSEWHERE = [
  ...['Google Chrome', 'Chromium', 'Microsoft Edge'].map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`),
  ...[process.env.PROGRAMFILES, process.env['PROGRAMFILES(X86)'], process.env.LOCALAPPDATA].flatMap((folder) =>
    folder ? ['Google/Chrome', 'Microsoft/Edge'].map((name) => join(folder, name, 'Application')) : [],
  ),
].flatMap((path) => (path.endsWith('Application') ? [join(path, 'chrome.exe'), join(path, 'msedge.exe')] : path))

/** `CHROMIUM` names one before all others. Nothing where the system has none: then it's the one that Playwright keeps. */
function systemBrowser(): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter)
  const commands = COMMANDS.flatMap((name) => folders.map((folder) => join(folder, name)))
  return process.env.CHROMIUM || [...commands, ...ELSEWHERE].find((path) => existsSync(path))
}

const run = (command: string, ...args: string[]) => spawnSync(command, args, { stdio: ['ignore', 'ignore', 'inherit'] })

/** Gets a browser on a machine that has none: from the system's packages where it may, else by Playwright's download. */
export function ensureChromium(): void {
  if (systemBrowser() || existsSync(chromium.executablePath())) return
  console.log('Installing Chromium…')
  if (process.getuid?.() === 0 && run('apt-get', 'update', '-qq').status === 0) {
    // The whole browser too: people look at a page in it.
    for (const name of ['chromium', 'chromium-headless-shell']) run('apt-get', 'install', '-y', '-qq', name)
    if (systemBrowser()) return
  }
  const playwright = dirname(createRequire(import.meta.url).resolve('playwright-core/package.json'))
  if (run(process.execPath, join(playwright, 'cli.js'), 'install', 'chromium').status === 0) return
  // The runner of the tests can't print what is thrown before the first of them.
  console.error('The stories need a browser: install Chromium, or name one in CHROMIUM')
  process.exit(1)
}

function installed() {
  const executablePath = systemBrowser()
  return executablePath ? { executablePath } : {}
}

/**
 * A full browser loads pages of its own for each address bar, which nobody sees here: half of its work. The list takes the
 * place of Playwright's, of which the last three matter to a page.
 */
const UNSEEN = [
  ...['WebUIOmniboxPopup', 'WebUIOmniboxAimPopup', 'SpareRendererForSitePerProcess'],
  ...['HttpsUpgrades', 'HttpsFirstBalancedModeAutoEnable', 'MediaRouter'],
]

/** Without a window. */
export const launchChromium = (args: string[] = []): Promise<Browser> =>
  chromium.launch({ ...installed(), args: [`--disable-features=${UNSEEN.join(',')}`, ...args] })

/** A device whose pages find again what they stored, in this folder, when its browser is started anew. */
export const launchDevice = (folder: string, device: BrowserContextOptions): Promise<BrowserContext> =>
  chromium.launchPersistentContext(folder, { ...installed(), ...device })
