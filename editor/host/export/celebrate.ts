/**
 * Throws paper scraps over the window on a canvas of its own. Each `Burst` is spread into
 * `Particle`s, the second set a moment after the first, and one animation loop moves and paints
 * them all until `LIFE_MS` has passed and the canvas is removed.
 */
interface Burst {
  count: number
  /** Degrees; 90 is straight up. */
  angle: number
  /**
   * The whole fan in degrees: angle 90 with spread 75 throws between 52.5 and 127.5.
   */
  spread: number
  /** As fractions of the window. */
  x: number
  y: number
}

interface Particle {
  x: number
  y: number
  /**
   * Pixels per frame.
   */
  vx: number
  vy: number
  turn: number
  colour: string
}

const FIRST: Burst[] = [{ count: 90, angle: 90, spread: 75, x: 0.5, y: 0.55 }]
/**
 * From the two side edges, both leaning inwards.
 */
const SECOND: Burst[] = [
  { count: 40, angle: 60, spread: 55, x: 0, y: 0.7 },
  { count: 40, angle: 120, spread: 55, x: 1, y: 0.7 },
]
const SECOND_AFTER_MS = 220
const LIFE_MS = 3200
const GRAVITY = 0.16
const DRAG = 0.97
const COLOURS = ['--tv-primary-ink', '--tv-accent', '--tv-secondary', '--tv-warning', '--tv-success-ink']

/** Paper flies over the whole window, once. */
export function celebrate(view: Window): void {
  if (view.matchMedia('(prefers-reduced-motion: reduce)').matches) return
  const { innerWidth: width, innerHeight: height, document } = view
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width, height })
  canvas.style.cssText = 'position:fixed;inset:0;z-index:9999;pointer-events:none'
  canvas.ariaHidden = 'true'
  const context = canvas.getContext('2d')
  if (!context) return
  document.body.append(canvas)

  const tokens = view.getComputedStyle(document.body)
  const colours = COLOURS.map(name => tokens.getPropertyValue(name))
  const particlesOf = ({ count, angle, spread, x, y }: Burst): Particle[] =>
    Array.from({ length: count }, (_, index) => {
      const direction = ((angle + (Math.random() - 0.5) * spread) * Math.PI) / 180
      const speed = 6 + Math.random() * 14
      // `vy` is negated because y grows downwards on a canvas.
      return {
        x: x * width,
        y: y * height,
        turn: Math.random() * Math.PI,
        vx: Math.cos(direction) * speed,
        vy: -Math.sin(direction) * speed,
        colour: colours[index % colours.length] ?? '',
      }
    })

  let particles = FIRST.flatMap(particlesOf)
  // The loop reads `particles` anew in each frame, so the second set joins it without a restart.
  view.setTimeout(() => (particles = [...particles, ...SECOND.flatMap(particlesOf)]), SECOND_AFTER_MS)
  let startedMs: number | undefined
  view.requestAnimationFrame(function draw(nowMs) {
    startedMs ??= nowMs
    const age = (nowMs - startedMs) / LIFE_MS
    if (age >= 1) return canvas.remove()
    view.requestAnimationFrame(draw)
    context.clearRect(0, 0, width, height)
    // Fully opaque for the first two thirds, about 2133 ms, then fading evenly to nothing.
    context.globalAlpha = Math.min(1, 3 * (1 - age))
    for (const particle of particles) {
      particle.vx *= DRAG
      // Drag and gravity balance at 0.16 / 0.03, so no scrap falls faster than about 5.3 pixels a
      // frame for long.
      particle.vy = particle.vy * DRAG + GRAVITY
      particle.x += particle.vx
      particle.y += particle.vy
      particle.turn += 0.1
      context.fillStyle = particle.colour
      // The height swings between 1 and 9 pixels, which looks like a scrap turning over.
      context.fillRect(particle.x, particle.y, 8, 8 * Math.abs(Math.cos(particle.turn)) + 1)
    }
  })
}
