import { ACCELERATE, createLeaving, EXIT, FADE } from './leaving.ts'

/**
 * What arrives or leaves shows where it comes from and goes to. State and page are final at once: movements are drawn
 * on top, by the compositor alone, and end when a finger comes down, so that it hits what stands there.
 */

/** Milliseconds. */
export const DURATION = { enter: 300, page: 260, pane: 220, exit: EXIT, fade: FADE } as const

/** For what arrives, and for fades. */
const DECELERATE = 'cubic-bezier(0.05, 0.7, 0.1, 1)'
const STANDARD = 'cubic-bezier(0.2, 0, 0, 1)'

const PHONE = '(max-width: 43.6875em)'
const TILES = { selector: '#app .items-grid > .item-card', max: 15, stagger: 16 }
/** Fixed to the screen of a phone: it would jump if the page around it moved. */
const FLOATING = '.office > .page-heading > .primary'

interface EntryOptions {
  /** What moves, also when it is drawn anew meanwhile. */
  selector?: string
  pick?(): readonly Element[]
  duration?: number
  easing?: string
  /** How much later each further element starts. */
  stagger?: number
  /** Of a long list only what one sees. */
  max?: number
}

interface Entry extends EntryOptions {
  frames: Keyframe[]
  animations: Map<Element, Animation>
}

export function createMotion(page: Document) {
  const matches = (query: string) => page.defaultView?.matchMedia(query).matches ?? false
  const reducedMotion = () => matches('(prefers-reduced-motion: reduce)')
  const live = () => Boolean(page.timeline) && !reducedMotion()
  const { warm, dropLeaving, leave, fadeAway } = createLeaving(page, live)
  const find = (selector: string) => [...page.querySelectorAll(selector)]

  // ---------- arriving ----------

  const entries = new Map<string, Entry>()
  const running = new Set<Animation>()
  let watched = false

  function settle(): void {
    for (const animation of running) animation.finish()
    entries.clear()
  }

  function play(element: Element, frames: Keyframe[], options: KeyframeAnimationOptions): Animation {
    if (!watched) page.addEventListener('pointerdown', settle, true)
    watched = true
    const animation = element.animate(frames, options)
    running.add(animation)
    const over = () => running.delete(animation)
    animation.finished.then(over, over)
    return animation
  }

  function apply(entry: Entry): void {
    const { frames, animations, selector = '', duration = DURATION.enter, easing = DECELERATE, stagger = 0 } = entry
    const [first] = animations.values()
    const all = entry.pick?.() ?? find(selector)
    for (const [place, element] of all.slice(0, entry.max).entries()) {
      if (animations.has(element)) continue
      const animation = play(element, frames, { duration, easing, delay: place * stagger, fill: 'backwards' })
      // Drawn anew in the middle of it, it goes on where it was. One that waits for its first frame has no start yet, and
      // without a start this one would stand still, unseen.
      if (first?.startTime) animation.startTime = first.startTime
      animations.set(element, animation)
    }
  }

  function enter(key: string, frames: Keyframe[], options: EntryOptions = {}): void {
    if (!live()) return
    const entry = { selector: key, ...options, frames, animations: new Map<Element, Animation>() }
    entries.set(key, entry)
    apply(entry)
  }

  /** After each drawing of the page: what takes the place of something that moves moves on. */
  function carry(): void {
    for (const [key, entry] of entries) {
      if ([...entry.animations.values()].some((animation) => running.has(animation))) apply(entry)
      else entries.delete(key)
    }
  }

  // ---------- sheets ----------

  /** Where a sheet comes from, and goes to. */
  function beyond(modal: Element): Keyframe {
    if (modal.classList.contains('is-dialog') || !matches(PHONE)) return { opacity: 0, transform: 'scale(0.96)' }
    return { transform: modal.classList.contains('is-sheet') ? 'translateY(100%)' : 'translateX(100%)' }
  }

  /** Once the sheet holds all it shows: a movement has the browser work out every style of the page, and that takes time. */
  function modalIn(backdrop: Element, options: { replacing?: boolean } = {}): void {
    if (live()) queueMicrotask(() => backdrop.isConnected && moveIn(backdrop, options))
  }

  function moveIn(backdrop: Element, { replacing = false }): void {
    const modal = backdrop.querySelector('.modal')
    if (!modal) return
    const body = modal.querySelector('.modal-body')
    if (replacing) {
      if (body) play(body, [{ opacity: 0 }, {}], { duration: DURATION.fade, easing: STANDARD })
      return
    }
    const from = beyond(modal)
    const duration = from.opacity === 0 ? DURATION.pane : DURATION.enter
    const scrim = { duration: DURATION.page, easing: STANDARD, pseudoElement: '::before' }
    play(backdrop, [{ opacity: 0 }, {}], scrim)
    play(modal, [from, {}], { duration, easing: DECELERATE })
    page.defaultView?.requestIdleCallback?.(warm)
  }

  function modalOut(backdrop: Element): void {
    const modal = backdrop.querySelector('.modal')
    if (!modal) return
    const kind = ['sheet', 'dialog'].find((name) => modal.classList.contains(`is-${name}`)) ?? 'page'
    const options = { duration: DURATION.exit, easing: ACCELERATE, fill: 'forwards' } as const
    leave(backdrop, `modal-${kind}`, () => {
      modal.animate([{}, beyond(modal)], options)
      return backdrop.animate([{}, { opacity: 0 }], options)
    })
  }

  // ---------- pages ----------

  /** Beside each other, a direction tells from which side; else the page rises. */
  function pageIn(direction = 0): void {
    const still = matches(PHONE) && page.querySelector(FLOATING)
    const transform = direction ? `translateX(${direction * 32}px)` : 'translateY(12px)'
    const from = { opacity: 0, ...(!still && { transform }) }
    enter('page', [from, {}], { selector: '#app .main', duration: DURATION.page })
  }

  /** From a list to what is in it. Where both stand side by side, the list stays. */
  function pushIn(direction: number): void {
    const [list, detail] = ['nav', 'detail'].map((part) =>
      page.querySelector(`#app .settings-layout > .settings-${part}`),
    )
    if (!list?.getClientRects().length || !detail?.getClientRects().length) {
      pageIn(direction)
      return
    }
    const from = { opacity: 0, transform: 'translateY(8px)' }
    enter('page', [from, {}], { selector: '#app .settings-detail', duration: DURATION.pane })
  }

  /** All that follows the first row of tabs, as far as the page goes. */
  function underTabs(): Element[] {
    const found: Element[] = []
    const main = page.querySelector('#app .main')
    for (let at = main?.querySelector('.tabs') ?? null; at && at !== main; at = at.parentElement) {
      for (let next = at.nextElementSibling; next; next = next.nextElementSibling) found.push(next)
    }
    return found
  }

  function tabIn(direction: number): void {
    const from = { opacity: 0, transform: `translateX(${(direction || 1) * 24}px)` }
    enter('tab', [from, {}], { pick: underTabs, duration: 240 })
  }

  function navIn(): void {
    enter('nav', [{ transform: 'translateX(-100%)' }, {}], { selector: '#app > .nav-open > .sidebar' })
    const shade = { selector: '#app > .nav-open > .mobile-nav-shade', duration: DURATION.page, easing: STANDARD }
    enter('nav-shade', [{ opacity: 0 }, {}], shade)
  }

  /** After the page was drawn without the menu, which is still seen on its way out. */
  function navOut(): void {
    const sidebar = page.querySelector('#app > .layout > .sidebar')
    if (!sidebar || !live() || page.defaultView?.getComputedStyle(sidebar).position !== 'fixed') return
    const options = { duration: DURATION.exit, easing: ACCELERATE }
    const out = (element: Element, seen: Keyframe, gone: Keyframe) =>
      play(
        element,
        [
          { pointerEvents: 'none', ...seen },
          { pointerEvents: 'none', ...seen, ...gone },
        ],
        options,
      )
    out(sidebar, { visibility: 'visible', transform: 'none' }, { transform: 'translateX(-100%)' })
    const shade = sidebar.parentElement?.querySelector('.mobile-nav-shade')
    if (shade) out(shade, { display: 'block', opacity: 1 }, { opacity: 0 })
  }

  const tilesIn = () =>
    enter('tiles', [{ opacity: 0, transform: 'translateY(8px) scale(0.98)' }, {}], {
      ...TILES,
      duration: DURATION.pane,
    })

  return {
    reducedMotion,
    isMoving: () => running.size > 0,
    enter,
    carry,
    leave,
    dropLeaving,
    fadeAway,
    warm,
    modalIn,
    modalOut,
    pageIn,
    pushIn,
    tabIn,
    navIn,
    navOut,
    tilesIn,
  }
}

export type Motion = ReturnType<typeof createMotion>
