/**
 * Measures the sound of a stream with an analyser and paints it as a row of bars on a canvas, once
 * per animation frame. One meter draws on one canvas at a time, while its audio context lives on
 * between canvases until stop closes it. The stream's tracks are left running, as they belong to
 * the caller.
 */
const BARS = 56
const WINDOW_SAMPLES = 1024
/**
 * Byte samples swing around 128, so the distance from it is the loudness.
 */
const SILENCE = 128
const FALLBACK_SIZE = { width: 640, height: 54 }
const COLOURS = { recording: '#E5484D', waiting: '#3B7DFF' }

export interface LevelMeter {
  /** Draws on the canvas from now on, once a frame; null when it is gone. */
  showOn(canvas: HTMLCanvasElement | null): void
  stop(): void
}

/** Shows how loud a capture is. Null for one without sound. */
export function startLevelMeter(stream: MediaStream, isRecording: () => boolean): LevelMeter | null {
  if (stream.getAudioTracks().length === 0) return null
  const context = new AudioContext()
  const analyser = context.createAnalyser()
  analyser.fftSize = WINDOW_SAMPLES
  // The analyser is not connected on to the speakers, so the capture isn't played back.
  context.createMediaStreamSource(stream).connect(analyser)
  // Half of the window: 512 samples.
  const samples = new Uint8Array(analyser.frequencyBinCount)
  let frame = 0

  const stopDrawing = () => cancelAnimationFrame(frame)
  return {
    showOn(canvas) {
      // Without this the loop for the earlier canvas would go on beside the new one.
      stopDrawing()
      const brush = canvas?.getContext('2d')
      if (!canvas || !brush) return
      const draw = () => {
        analyser.getByteTimeDomainData(samples)
        drawLevels(canvas, brush, levelsOf(samples), isRecording() ? COLOURS.recording : COLOURS.waiting)
        frame = requestAnimationFrame(draw)
      }
      draw()
    },
    stop() {
      stopDrawing()
      context.close().catch(() => {})
    },
  }
}

/** The loudest sample behind each bar, from 0 to 1. */
function levelsOf(samples: Uint8Array): number[] {
  // 512 / 56 gives 9 samples a bar; the last 8 are left out.
  const perBar = Math.floor(samples.length / BARS)
  return Array.from({ length: BARS }, (_, bar) => {
    const own = samples.subarray(bar * perBar, (bar + 1) * perBar)
    return Math.max(...own.map(sample => Math.abs(sample - SILENCE))) / SILENCE
  })
}

function drawLevels(
  canvas: HTMLCanvasElement,
  brush: CanvasRenderingContext2D,
  levels: readonly number[],
  colour: string,
): void {
  const width = canvas.clientWidth || FALLBACK_SIZE.width
  const height = canvas.clientHeight || FALLBACK_SIZE.height
  const ratio = window.devicePixelRatio || 1
  // Setting a canvas's width wipes it and resets its brush, so it is done only on a change.
  if (canvas.width !== Math.round(width * ratio)) {
    canvas.width = Math.round(width * ratio)
    canvas.height = Math.round(height * ratio)
  }
  // Replaces the former scale instead of multiplying it, so the frames don't grow.
  brush.setTransform(ratio, 0, 0, ratio, 0, 0)
  brush.clearRect(0, 0, width, height)
  brush.fillStyle = colour
  const slot = width / BARS
  levels.forEach((level, bar) => {
    const tall = Math.max(2, level * height * 0.92)
    brush.globalAlpha = 0.55 + 0.45 * level
    brush.fillRect((bar + 0.2) * slot, (height - tall) / 2, 0.6 * slot, tall)
  })
  brush.globalAlpha = 1
}
