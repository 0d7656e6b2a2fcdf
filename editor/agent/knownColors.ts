import { rgbaToCss } from '../model/look/color'
import { standsInFor, type ToolArguments } from './toolRecord'

/** The arguments that are colours, at any depth. */
const COLOR_FIELDS = new Set([
  'color',
  'fill',
  'stroke_color',
  'border_color',
  'background',
  'shadow',
  'highlight',
])
/** Those that a layer can do without. */
const OPTIONAL_FIELDS = new Set(['fill', 'stroke_color', 'background'])
const HEX = /^#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i
const STAND_IN = '#FFFFFF'

/**
 * The arguments of a tool with every colour in a form that the stage, the film and everything between them read, and
 * notes that name those which are none.
 */
export function withKnownColors(args: ToolArguments): { args: ToolArguments; notes: string[] } {
  const notes: string[] = []
  function read(value: unknown, key?: string): unknown {
    if (Array.isArray(value)) return value.map(item => read(item))
    if (typeof value === 'object' && value !== null) {
      return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, read(part, name)]))
    }
    if (typeof value !== 'string' || !value || !key || !COLOR_FIELDS.has(key)) return value
    if (value.toLowerCase() === 'none' && OPTIONAL_FIELDS.has(key)) return null
    const color = readColor(value)
    if (!color) notes.push(standsInFor(value, 'colour', STAND_IN))
    return color ?? STAND_IN
  }
  return { args: read(args) as ToolArguments, notes }
}

/** Names of colours, and the rarer forms of CSS, become hex. Null for what is no colour. */
function readColor(text: string): string | null {
  if (HEX.test(text)) return text
  const context = document.createElement('canvas').getContext('2d', { willReadFrequently: true })
  if (!context) return null
  const [color, other] = ['#000000', '#ffffff'].map(before => {
    context.fillStyle = before
    context.fillStyle = text // changes nothing when it is no colour
    return String(context.fillStyle)
  })
  if (!color || color !== other) return null
  if (/^(#|rgba)/.test(color)) return color
  context.fillRect(0, 0, 1, 1)
  const [r = 0, g = 0, b = 0, alpha = 0] = context.getImageData(0, 0, 1, 1).data
  return rgbaToCss([r, g, b, alpha / 255])
}
