/**
 * Takes the clock away from a page. This function is sent to the page as text and runs there before the page's own
 * scripts, so it uses nothing from outside. From the first script on the page's time stands at 0, and it moves only
 * when `__tovu.tick` is called: documents then look the same each time they are drawn, however long they take to load.
 *
 * @param {number} epochMs what the page takes for the date at its time 0
 * @param {number} seed of its random numbers
 */
export function holdClock(epochMs, seed) {
  /** Real time that a page may take to load a picture, or to find a place in a film. */
  const LONGEST_LOAD_MS = 10_000
  const LONGEST_SEEK_MS = 2000
  /** A page that asks for more in one frame gets the rest in the next one. */
  const MOST_TIMERS = 20_000

  const realFrame = window.requestAnimationFrame.bind(window)
  const realTimeout = window.setTimeout.bind(window)
  const RealDate = Date

  let now = 0
  /** How far the animations have been brought. */
  let drivenTo = 0
  let frameRequests = new Map()
  let lastRequest = 0
  const timers = new Map()
  let lastTimer = 0
  const metAt = new WeakMap()

  // ---- What the page's scripts find ----

  window.requestAnimationFrame = callback => {
    frameRequests.set(++lastRequest, callback)
    return lastRequest
  }
  window.cancelAnimationFrame = id => void frameRequests.delete(id)

  function addTimer(callback, delay, args, repeats) {
    const least = repeats ? 1 : 0
    const wait = Math.max(least, Number(delay) || 0)
    timers.set(++lastTimer, { at: now + wait, every: repeats ? wait : 0, callback, args })
    return lastTimer
  }
  window.setTimeout = (callback, delay, ...args) => addTimer(callback, delay, args, false)
  window.setInterval = (callback, delay, ...args) => addTimer(callback, delay, args, true)
  window.clearTimeout = window.clearInterval = id => void timers.delete(id)

  performance.now = () => now
  const today = () => Math.floor(epochMs + now)
  RealDate.now = today
  window.Date = new Proxy(RealDate, {
    apply: () => new RealDate(today()).toString(),
    construct: (target, args, made) => Reflect.construct(target, args.length ? args : [today()], made),
  })

  let random = seed
  Math.random = () => {
    random = (random + 0x6d2b79f5) | 0
    let mixed = Math.imul(random ^ (random >>> 15), 1 | random)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }

  // ---- Bringing the page to a time ----

  /** What fails in the page is the page's own affair. */
  const guarded = (label, run) => {
    try {
      return run()
    } catch (error) {
      console.error(label, error)
    }
  }

  const channel = new MessageChannel()
  let nextTask = () => {}
  channel.port1.onmessage = () => nextTask()
  /** Lets promises settle, as they do between the page's own timers. */
  const settle = () =>
    new Promise(resolve => {
      nextTask = resolve
      channel.port2.postMessage(null)
    })

  function nextDue(until) {
    let due = null
    for (const [id, timer] of timers) {
      if (timer.at <= until && (!due || timer.at < due.timer.at)) due = { id, timer }
    }
    return due
  }

  function runText(text) {
    const script = document.createElement('script')
    script.textContent = text
    document.documentElement.append(script)
    script.remove()
  }

  /** Answers whether any ran. */
  async function runTimersUpTo(until) {
    let count = 0
    for (; count < MOST_TIMERS; count++) {
      const due = nextDue(until)
      if (!due) break
      const { callback, args, every } = due.timer
      now = Math.max(now, due.timer.at)
      if (every) due.timer.at += every
      else timers.delete(due.id)
      guarded('timer', () => (typeof callback === 'function' ? callback(...args) : runText(String(callback))))
      await settle()
    }
    now = until
    return count > 0
  }

  async function runFrameRequests() {
    const requests = frameRequests
    frameRequests = new Map()
    for (const callback of requests.values()) guarded('raf', () => callback(now))
    if (requests.size > 0) await settle()
    return requests.size > 0
  }

  /**
   * The browser holds their common timeline, so they keep every other habit: pauses, ends, events. Answers whether
   * any moved, and whether one ended, for which the page may wait.
   */
  function driveAnimations(until) {
    const passed = until - drivenTo
    drivenTo = until
    let hasMoved = false
    let hasEnded = false
    for (const animation of document.getAnimations()) {
      const isNew = !metAt.has(animation)
      metAt.set(animation, until)
      hasMoved ||= isNew || animation.playState === 'running'
      if (isNew && passed > 0) continue
      if (animation.playState !== 'running') continue
      guarded('anim', () => (animation.currentTime += passed * animation.playbackRate))
      hasEnded ||= animation.playState === 'finished'
    }
    return { hasMoved, hasEnded }
  }

  /** Drawings that move by their own elements have a clock each. Answers whether there are any. */
  function driveDrawings() {
    for (const drawing of document.querySelectorAll('svg')) {
      if (drawing.ownerSVGElement) continue
      if (!metAt.has(drawing)) metAt.set(drawing, now)
      drawing.pauseAnimations()
      drawing.setCurrentTime((now - metAt.get(drawing)) / 1000)
    }
    return document.querySelector('animate, animateTransform, animateMotion, set') !== null
  }

  const within = (limitMs, begin) =>
    new Promise(resolve => {
      realTimeout(resolve, limitMs)
      begin(resolve)
    })

  const films = () => [...document.querySelectorAll('video, audio')]

  async function driveFilm(film) {
    film.pause()
    const length = Number.isFinite(film.duration) ? film.duration : 0
    let place = (now - metAt.get(film)) / 1000
    if (length > 0) place = film.loop ? place % length : Math.min(place, Math.max(0, length - 0.001))
    if (Math.abs(film.currentTime - place) < 0.0005) return
    await within(LONGEST_SEEK_MS, done => {
      film.addEventListener('seeked', done, { once: true })
      film.currentTime = place
    })
  }

  const waitedFor = new WeakSet()
  /** Each is waited for once: a picture that never comes must not hold up every frame. */
  async function loaded(elements, isLoaded, events) {
    const missing = elements.filter(element => !waitedFor.has(element) && !isLoaded(element))
    await Promise.all(
      missing.map(element => {
        waitedFor.add(element)
        return within(LONGEST_LOAD_MS, done => {
          for (const event of events) element.addEventListener(event, done, { once: true })
        })
      }),
    )
  }
  const filmsLoaded = () =>
    loaded(films(), film => film.readyState >= 2 || film.error, ['loadeddata', 'error'])
  const picturesLoaded = () => loaded([...document.images], image => image.complete, ['load', 'error'])

  const realFramePassed = () => new Promise(resolve => realFrame(resolve))
  async function painted() {
    await realFramePassed()
    await realFramePassed()
    await new Promise(resolve => realTimeout(resolve, 0))
  }

  window.__tovu = {
    /** Everything that the document begins with is there. */
    async ready() {
      await Promise.allSettled([...document.fonts].map(font => font.load()))
      await filmsLoaded()
      await picturesLoaded()
      await painted()
      return true
    },

    /** Begins at a time: what moves from the start on is dated from here. */
    freeze(atMs = 0) {
      now = drivenTo = atMs
      const drawings = document.querySelectorAll('svg')
      for (const moving of [...document.getAnimations(), ...drawings, ...films()]) metAt.set(moving, atMs)
    },

    /**
     * Brings the page to a time, which is that of the frame with this number. Answers false when it looks as before
     * for certain. Of a frame that is not seen, only what scripts may notice is done.
     */
    async tick(atMs, frame, isSeen = true) {
      const hasRun = await runTimersUpTo(atMs)
      const hasOwnFrames = typeof window.tovuFrame === 'function'
      const hasDrawn = (await runFrameRequests()) || hasOwnFrames
      const { hasMoved, hasEnded } = driveAnimations(atMs)
      const hasDrawings = driveDrawings()
      for (const film of films()) if (!metAt.has(film)) metAt.set(film, atMs)
      if (isSeen || hasDrawn) {
        await filmsLoaded()
        await Promise.all(films().map(driveFilm))
      }
      if (hasOwnFrames) {
        try {
          await window.tovuFrame(atMs, frame)
        } catch (error) {
          console.error('tovuFrame', error)
        }
      }
      if (isSeen) await picturesLoaded()
      // Events of what has ended go out with the next frame, and drawings take on their time.
      if (hasEnded || (isSeen && hasDrawings)) await painted()
      return hasRun || hasDrawn || hasMoved || hasDrawings || films().length > 0
    },

    /** Shows what is transparent. */
    checker(isShown) {
      document.documentElement.style.background = isShown
        ? 'repeating-conic-gradient(#8a8a8a 0 25%, #b5b5b5 0 50%) 0 0 / 32px 32px'
        : 'transparent'
    },
  }
}
