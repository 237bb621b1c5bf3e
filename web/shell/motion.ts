import { ACCELERATE, createExits, EXIT_MS, FADE_MS } from './exits.ts'

/**
 * Animates elements that enter or leave. The page is final at once: animations run on the compositor only, and end at
 * the next touch, so that it hits the final position.
 */

/** Milliseconds. */
export const DURATION = { enter: 300, page: 260, pane: 220, exit: EXIT_MS, fade: FADE_MS } as const

/** Easing for entries and fades. */
const DECELERATE = 'cubic-bezier(0.05, 0.7, 0.1, 1)'
const STANDARD = 'cubic-bezier(0.2, 0, 0, 1)'

const PHONE = '(max-width: 43.6875em)'
const TILES = { selector: '#app .items-grid > .item-card', max: 15, stagger: 16 }
/** Fixed on phones: it would jump if its page was transformed. */
const FLOATING = '.office > .page-heading > .primary'

interface EntryOptions {
  /** Also finds elements that were redrawn during the animation. */
  selector?: string
  pick?(): readonly Element[]
  duration?: number
  easing?: string
  /** The delay between elements, in milliseconds. */
  stagger?: number
  /** Limits long lists to their visible part. */
  max?: number
}

interface Entry extends EntryOptions {
  frames: Keyframe[]
  animations: Map<Element, Animation>
}

export function createMotion(page: Document) {
  const matches = (query: string) => page.defaultView?.matchMedia(query).matches ?? false
  const reducedMotion = () => matches('(prefers-reduced-motion: reduce)')
  const canAnimate = () => Boolean(page.timeline) && !reducedMotion()
  const { warm, dropLeaving, leave, fadeAway } = createExits(page, canAnimate)
  const find = (selector: string) => [...page.querySelectorAll(selector)]

  // ---------- arriving ----------

  const entries = new Map<string, Entry>()
  const running = new Set<Animation>()
  let isListening = false

  function finishAll(): void {
    for (const animation of running) animation.finish()
    entries.clear()
  }

  function play(element: Element, frames: Keyframe[], options: KeyframeAnimationOptions): Animation {
    if (!isListening) page.addEventListener('pointerdown', finishAll, true)
    isListening = true
    const animation = element.animate(frames, options)
    running.add(animation)
    const forget = () => running.delete(animation)
    animation.finished.then(forget, forget)
    return animation
  }

  function animateEntry(entry: Entry): void {
    const { frames, animations, selector = '', duration = DURATION.enter, easing = DECELERATE, stagger = 0 } = entry
    const [first] = animations.values()
    const elements = entry.pick?.() ?? find(selector)
    for (const [index, element] of elements.slice(0, entry.max).entries()) {
      if (animations.has(element)) continue
      const animation = play(element, frames, { duration, easing, delay: index * stagger, fill: 'backwards' })
      // A redrawn element continues where the old one was. An animation before its first frame has no start time yet,
      // and copying that would freeze this one.
      if (first?.startTime) animation.startTime = first.startTime
      animations.set(element, animation)
    }
  }

  /** Animates new elements. `key` identifies the animation, and selects the elements unless `options` does. */
  function enter(key: string, frames: Keyframe[], options: EntryOptions = {}): void {
    if (!canAnimate()) return
    const entry = { selector: key, ...options, frames, animations: new Map<Element, Animation>() }
    entries.set(key, entry)
    animateEntry(entry)
  }

  /** Called after each redraw, for elements that replace animated ones. */
  function continueEntries(): void {
    for (const [key, entry] of entries) {
      if ([...entry.animations.values()].some((animation) => running.has(animation))) animateEntry(entry)
      else entries.delete(key)
    }
  }

  // ---------- sheets ----------

  /** The position or scale of a closed sheet. */
  function hiddenFrame(modal: Element): Keyframe {
    if (modal.classList.contains('is-dialog') || !matches(PHONE)) return { opacity: 0, transform: 'scale(0.96)' }
    return { transform: modal.classList.contains('is-sheet') ? 'translateY(100%)' : 'translateX(100%)' }
  }

  /** Deferred until the sheet is complete, since starting an animation makes the browser compute all styles. */
  function modalIn(backdrop: Element, options: { replacing?: boolean } = {}): void {
    if (canAnimate()) queueMicrotask(() => backdrop.isConnected && animateModal(backdrop, options))
  }

  function animateModal(backdrop: Element, { replacing = false }): void {
    const modal = backdrop.querySelector('.modal')
    if (!modal) return
    const body = modal.querySelector('.modal-body')
    if (replacing) {
      if (body) play(body, [{ opacity: 0 }, {}], { duration: DURATION.fade, easing: STANDARD })
      return
    }
    const from = hiddenFrame(modal)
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
      modal.animate([{}, hiddenFrame(modal)], options)
      return backdrop.animate([{}, { opacity: 0 }], options)
    })
  }

  // ---------- pages ----------

  /** With a direction, the page slides in from that side; otherwise it rises. */
  function pageIn(direction = 0): void {
    const hasFixedButton = matches(PHONE) && page.querySelector(FLOATING)
    const transform = direction ? `translateX(${direction * 32}px)` : 'translateY(12px)'
    const from = { opacity: 0, ...(!hasFixedButton && { transform }) }
    enter('page', [from, {}], { selector: '#app .main', duration: DURATION.page })
  }

  /** From a list to its detail page. If both are visible, the list stays. */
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

  /** Elements after the first row of tabs. */
  function underTabs(): Element[] {
    const elements: Element[] = []
    const main = page.querySelector('#app .main')
    for (
      let element = main?.querySelector('.tabs') ?? null;
      element && element !== main;
      element = element.parentElement
    ) {
      for (let next = element.nextElementSibling; next; next = next.nextElementSibling) elements.push(next)
    }
    return elements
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

  /** Called after the redraw that closed the menu. */
  function navOut(): void {
    const sidebar = page.querySelector('#app > .layout > .sidebar')
    if (!sidebar || !canAnimate() || page.defaultView?.getComputedStyle(sidebar).position !== 'fixed') return
    const options = { duration: DURATION.exit, easing: ACCELERATE }
    const animateOut = (element: Element, startFrame: Keyframe, endFrame: Keyframe) =>
      play(
        element,
        [
          { pointerEvents: 'none', ...startFrame },
          { pointerEvents: 'none', ...startFrame, ...endFrame },
        ],
        options,
      )
    animateOut(sidebar, { visibility: 'visible', transform: 'none' }, { transform: 'translateX(-100%)' })
    const shade = sidebar.parentElement?.querySelector('.mobile-nav-shade')
    if (shade) animateOut(shade, { display: 'block', opacity: 1 }, { opacity: 0 })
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
    continueEntries,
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
