/*
 * Runs useRecorder on live streams made in the page: an oscillator stands for sound and a painted
 * canvas for the picture. recorderWith installs a shell, replaces both browser requests for media
 * and collects the finished takes, so that a test only describes the devices that differ. Opening
 * a capture takes several asynchronous steps, so the tests poll for the state they need before
 * they go on.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import type { CaptureSource } from '../../../bridge/capture'
import { installEditorShell, type EditorShell } from '../../services/editorShell'
import type { RecordedMedia } from './recordedMedia'
import { useRecorder } from './useRecorder'

// The shell and the spies on navigator are shared by the page and would otherwise reach into the
// next test.
afterEach(() => {
  vi.restoreAllMocks()
  installEditorShell(null)
})

/**
 * The sound goes into a stream and not to the speakers. The context has to stay open during the
 * test, because closing it would silence the track.
 */
function tone(): MediaStream {
  const context = new AudioContext()
  const output = context.createMediaStreamDestination()
  const oscillator = context.createOscillator()
  oscillator.connect(output)
  oscillator.start()
  onTestFinished(() => context.close())
  return output.stream
}

function picture(): MediaStream {
  const canvas = document.createElement('canvas')
  const brush = canvas.getContext('2d')
  // A canvas stream gets a new frame only when something is painted, so a still canvas would leave
  // the recording without moving time.
  const timer = setInterval(() => brush?.fillRect(Math.random() * 300, 0, 9, 9), 20)
  onTestFinished(() => clearInterval(timer))
  return canvas.captureStream(30)
}

const both = () => new MediaStream([...picture().getTracks(), ...tone().getTracks()])

/**
 * What is left out gets a working default: a camera with sound, a microphone, and a screen without
 * sound.
 */
interface Devices {
  camera?: () => Promise<MediaStream>
  microphone?: () => Promise<MediaStream>
  display?: (options?: DisplayMediaStreamOptions) => Promise<MediaStream>
  shell?: Partial<EditorShell>
}

function recorderWith({
  camera = async () => both(),
  microphone = async () => tone(),
  display = async () => picture(),
  shell = {},
}: Devices) {
  installEditorShell({ connection: { apiBase: '' }, capabilities: {}, ...shell } as EditorShell)
  // One browser method serves both devices, so the request decides: with video it is the camera,
  // else the microphone. Audio mode sends video as false, and the microphone of a screen is asked
  // for without video.
  const getUserMedia = vi
    .spyOn(navigator.mediaDevices, 'getUserMedia')
    .mockImplementation(async wanted => (wanted?.video ? camera() : microphone()))
  vi.spyOn(navigator.mediaDevices, 'getDisplayMedia').mockImplementation(display)
  const takes: RecordedMedia[] = []
  // The composable runs outside a component here; the scope owns its effects and ends them with
  // the test.
  const scope = effectScope()
  const recorder = scope.run(() =>
    useRecorder(
      () => 'org',
      take => takes.push(take),
    ),
  )
  if (!recorder) throw new Error('no recorder')
  onTestFinished(() => scope.stop())
  // Off by default, so that a recording begins without the wait; the countdown test switches it on
  // again.
  recorder.settings.countdown = false
  return { recorder, takes, getUserMedia, scope }
}

/**
 * Calling stop on a track fires no ended event, which a browser sends only when the source itself
 * goes away. The event is therefore sent by hand.
 */
function pullOut(tracks: MediaStreamTrack[]): void {
  for (const track of tracks) {
    track.stop()
    track.dispatchEvent(new Event('ended'))
  }
}

/** Of the picture, in seconds. */
async function lengthOf(take: RecordedMedia | undefined): Promise<number> {
  const video = document.createElement('video')
  video.src = take?.objectUrl ?? ''
  await new Promise(resolve => (video.onloadeddata = resolve))
  video.currentTime = 1e6 // a take that was streamed tells its length only at its end
  await new Promise(resolve => (video.onseeked = resolve))
  // A seek past the end lands on the end, so the current time is now the length.
  return video.currentTime
}

const wait = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

test('what an earlier choice still opens is closed when it comes', async () => {
  const late = both()
  let hand = () => {}
  // The request stays open until the test calls hand, which imitates a device that is slow to
  // open.
  const camera = () => new Promise<MediaStream>(resolve => (hand = () => resolve(late)))
  const { recorder, getUserMedia } = recorderWith({ camera })
  const first = recorder.openPreviewStream()
  // Only once the camera has been asked for does hand hold the real resolver; called earlier, it
  // would do nothing.
  await expect.poll(() => getUserMedia.mock.calls.length).toBe(1)
  recorder.selectMode('audio')
  await expect.poll(() => recorder.ready).toBe(true)
  const shown = recorder.capture?.stream
  // The camera comes after the microphone is already in use. It has to be stopped, and the capture
  // on show must stay the same stream.
  hand()
  await first
  expect(late.active).toBe(false)
  expect(recorder.capture?.stream).toBe(shown)
  expect(shown?.active).toBe(true)
})

test('device audio and microphone become one sound track, and closing lets go of every source', async () => {
  const shared = both()
  const shell = { capabilities: { systemAudio: true } as EditorShell['capabilities'] }
  const { recorder, getUserMedia } = recorderWith({ display: async () => shared, shell })
  // Taken before the screen is opened, because mixing removes the device's track from this very
  // stream and it could no longer be found there.
  const sources = shared.getTracks()
  recorder.selectMode('screen')
  await expect.poll(() => recorder.ready).toBe(true)
  expect(recorder.capture?.stream.getAudioTracks()).toHaveLength(1)
  expect(recorder.capture?.stream.getAudioTracks()).not.toContain(
    sources.find(({ kind }) => kind === 'audio'),
  )
  // The stream carries only the mixed track, so the microphone behind it has to be fetched from
  // the spy to see whether it was stopped.
  const microphone = await getUserMedia.mock.results[0]?.value
  recorder.resetRecorder()
  expect([...sources, ...microphone.getTracks()].map(track => track.readyState)).not.toContain('live')
})

test('without device audio a screen is recorded with a note, and device audio alone is refused with the reason', async () => {
  const reason = 'Recording device audio needs macOS 13 or later.'
  const shell: Partial<EditorShell> = {
    capabilities: { systemAudio: true } as EditorShell['capabilities'],
    // The shell agrees to the capture but not to its sound. For a screen that becomes a note; for
    // device mode openDisplayCapture throws before the browser is asked.
    prepareCapture: async () => ({ ok: true, systemAudio: false, reason }),
  }
  const { recorder } = recorderWith({ shell })
  recorder.selectMode('screen')
  await expect.poll(() => recorder.ready).toBe(true)
  // The exact words are left open: the shared picture has no sound track either, so the shell's
  // reason is replaced by a second one.
  expect(recorder.note).not.toBe('')
  recorder.selectMode('device')
  await expect.poll(() => recorder.error).toBe(`Could not start: ${reason}`)
  expect(recorder.note).toBe(reason)
  expect(recorder.ready).toBe(false)
})

test('our own picker lists what can be recorded, and its choice is armed before the request', async () => {
  const events: string[] = []
  const source: CaptureSource = { id: 'window:7', name: 'Notes', kind: 'window' }
  // Both the capability and the list function are needed, or canPickSources is false and the
  // choice is left to the browser.
  const shell: Partial<EditorShell> = {
    capabilities: { captureSources: true } as EditorShell['capabilities'],
    listCaptureSources: async () => [source],
    prepareCapture: async ({ sourceId }) => {
      events.push(`armed ${sourceId}`)
      return { ok: true, systemAudio: false }
    },
  }
  const display = async () => {
    events.push('asked')
    return picture()
  }
  const { recorder } = recorderWith({ shell, display })
  recorder.selectMode('screen')
  await expect.poll(() => recorder.sources).toEqual([source])
  expect([recorder.choosing, recorder.ready]).toEqual([true, false])
  recorder.pickSource('window:7')
  await expect.poll(() => recorder.ready).toBe(true)
  // The order matters because the shell answers the next display request with what was prepared
  // last.
  expect(events).toEqual(['armed window:7', 'asked'])
  recorder.changeSource()
  // Going back to the list keeps the former choice.
  expect([recorder.choosing, recorder.settings.sourceId]).toEqual([true, 'window:7'])
})

test('a camera that is pulled out ends the take, and what it saw is kept', async () => {
  const camera = both()
  const { recorder, takes } = recorderWith({ camera: async () => camera })
  await recorder.openPreviewStream()
  await recorder.startWithCountdown()
  expect(recorder.recording).toBe(true)
  await wait(1500)
  // Only the picture is lost. The sound could go on, yet the camera take ends.
  pullOut(camera.getVideoTracks())
  await expect.poll(() => takes.length).toBe(1)
  expect(takes[0]).toMatchObject({ kind: 'video', hasAudio: true, filename: 'camera-recording.mp4' })
  expect(takes[0]?.durationMs).toBeGreaterThan(1000)
  expect([recorder.recording, recorder.ready]).toEqual([false, false])
  expect(recorder.error).toContain('camera was disconnected')
  expect(takes[0]?.flaw).toBe(recorder.error) // the dialog closes over its own message
})

test('a screen whose microphone does not open says so before and after it is recorded', async () => {
  // Each opening uses up one failure: the first is refused, the second finds no microphone, and
  // the third succeeds, which must clear the sentence.
  const failures = [new DOMException('', 'NotAllowedError'), new DOMException('', 'NotFoundError')]
  const microphone = async () => {
    const failure = failures.shift()
    if (failure) throw failure
    return tone()
  }
  const { recorder, takes } = recorderWith({ microphone })
  recorder.selectMode('screen')
  await expect.poll(() => recorder.ready).toBe(true)
  expect(recorder.lacking.voice).toBe('Your voice won’t be heard: the microphone is not allowed.')
  await recorder.openPreviewStream()
  expect(recorder.lacking.voice).toContain('no microphone is connected')
  await recorder.startWithCountdown()
  await wait(500)
  recorder.stopRecording()
  await expect.poll(() => takes.length).toBe(1)
  // The shared picture is silent too, so nothing is left to be heard.
  expect(takes[0]).toMatchObject({ hasAudio: false, flaw: recorder.lacking.voice })
  await recorder.openPreviewStream()
  expect(recorder.lacking.voice).toBe('')
})

test.each(['camera', 'screen'] as const)(
  'a microphone that is pulled out leaves the picture of the %s, and is missed',
  async mode => {
    // The same track serves both cases: as part of the camera's stream, or as the microphone that
    // is mixed with the screen's sound.
    const voice = tone()
    const camera = async () => new MediaStream([...picture().getTracks(), ...voice.getTracks()])
    const shell = { capabilities: { systemAudio: true } as EditorShell['capabilities'] }
    const { recorder, takes } = recorderWith({
      camera,
      microphone: async () => voice,
      display: async () => both(), // its sound is mixed with the voice
      shell,
    })
    recorder.selectMode(mode)
    await expect.poll(() => recorder.ready).toBe(true)
    await recorder.startWithCountdown()
    await wait(1200)
    pullOut(voice.getTracks())
    // The loss comes after about 1.2 seconds, which reads as 00:01.
    expect(recorder.lacking.voice).toContain('Your voice is missing from 00:01 on.')
    await wait(1500)
    expect(recorder.recording).toBe(true)
    recorder.stopRecording()
    await expect.poll(() => takes.length).toBe(1)
    expect(takes[0]?.flaw).toBe(recorder.lacking.voice)
    // Some 1.2 and 1.5 seconds were recorded, so more than 2 proves that the picture ran on after
    // the loss.
    expect(await lengthOf(takes[0])).toBeGreaterThan(2)
  },
)

test('a microphone that is pulled out before the recording has to be replaced', async () => {
  const camera = both()
  const { recorder, takes, getUserMedia } = recorderWith({ camera: async () => camera })
  await recorder.openPreviewStream()
  pullOut(camera.getAudioTracks())
  // Unlike a screen, a camera isn't ready without its microphone.
  expect([recorder.ready, recorder.error]).toEqual([false, 'The microphone was disconnected.'])

  const voice = tone()
  // This replaces the choice between camera and microphone, so later requests get this one voice.
  getUserMedia.mockResolvedValue(voice)
  recorder.selectMode('screen')
  await expect.poll(() => recorder.ready).toBe(true)
  pullOut(voice.getTracks())
  await recorder.startWithCountdown() // a screen can do without, and says so
  expect(recorder.lacking.voice).toContain('Your voice is missing')
  await wait(500)
  recorder.stopRecording()
  await expect.poll(() => takes[0]?.hasAudio).toBe(false)
})

test('a microphone that was unplugged gives way to the next one', async () => {
  const { recorder, getUserMedia } = recorderWith({})
  const microphone = (deviceId: string) => ({ kind: 'audioinput', deviceId, label: `The ${deviceId}` })
  // The listing returns this same array, so taking out the first entry below unplugs the headset
  // for the next look.
  const plugged = [microphone('headset'), microphone('laptop')]
  vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockImplementation(
    async () => plugged as unknown as MediaDeviceInfo[],
  )
  recorder.selectMode('audio')
  await expect.poll(() => recorder.ready).toBe(true)
  expect(recorder.settings.microphoneId).toBe('headset')
  plugged.shift()
  await recorder.openPreviewStream()
  // The id is sent as exact, so a headset that is gone would make the request fail; the laptop's
  // must have taken its place before.
  expect(getUserMedia.mock.lastCall?.[0]?.audio).toMatchObject({ deviceId: { exact: 'laptop' } })
  expect([recorder.ready, recorder.note]).toEqual([true, '“The headset” is no longer connected.'])
})

test('changed studio settings hold for the next recording, and for a screen once it is chosen again', async () => {
  const { recorder, getUserMedia, takes } = recorderWith({})
  await recorder.openPreviewStream()
  Object.assign(recorder.settings, { resolution: 720, echoCancellation: false })
  await recorder.startWithCountdown()
  // One request was for the preview and one for the start, because the open stream still had the
  // old settings.
  expect(getUserMedia).toHaveBeenCalledTimes(2)
  expect(getUserMedia.mock.lastCall?.[0]).toMatchObject({
    video: { height: { ideal: 720 } },
    audio: { echoCancellation: false },
  })
  await wait(500)
  recorder.stopRecording()
  await expect.poll(() => takes.length).toBe(1)
  await recorder.startWithCountdown()
  expect(getUserMedia).toHaveBeenCalledTimes(2) // nothing has changed since
  recorder.stopRecording()

  recorder.selectMode('screen')
  await expect.poll(() => recorder.ready).toBe(true)
  expect(recorder.keepsQuality).toBe(false)
  const chosen = recorder.capture
  recorder.settings.frameRate = 60
  // A screen keeps its old quality when settings change, since opening it anew would mean choosing
  // it again. The flag reports this, and the start below uses the same capture object.
  expect(recorder.keepsQuality).toBe(true)
  await recorder.startWithCountdown()
  expect(recorder.capture).toBe(chosen)
})

test('a countdown ends with the capture it was for', async () => {
  const { recorder, takes } = recorderWith({})
  recorder.settings.countdown = true
  await recorder.openPreviewStream()
  // Not awaited, because the test has to act while the count is still running.
  void recorder.startWithCountdown()
  await nextTick()
  expect(recorder.countdown).toBe(3)
  recorder.resetRecorder()
  expect(recorder.countdown).toBe(0)
  // Longer than a count of three seconds, so a timer that was left behind would show up as a
  // recording.
  await wait(3500)
  expect([recorder.recording, takes.length]).toEqual([false, 0])
})
