import type { AgentCalls, AgentPushes } from './agent'
import type { AnimateCalls, AnimatePushes } from './animate'
import type { AppCalls, AppPushes } from './app'
import type { CaptureCalls } from './capture'
import type { DurabilityCalls } from './durability'
import type { FileCalls, FilePushes } from './files'
import type { LocalMediaCalls } from './localMedia'
import type { LocalOwnerCalls } from './localOwner'
import type { LocalRenderCalls, LocalRenderPushes } from './localRender'
import type { MediaLookCalls } from './mediaLook'
import type { RecordingCalls } from './recording'
import type { UpdateCalls, UpdatePushes } from './updates'
import type { WindowCalls, WindowPushes } from './windows'

/** Every call that a page can make. */
export interface ShellCalls
  extends
    AppCalls,
    WindowCalls,
    LocalMediaCalls,
    LocalOwnerCalls,
    MediaLookCalls,
    CaptureCalls,
    RecordingCalls,
    LocalRenderCalls,
    FileCalls,
    AnimateCalls,
    AgentCalls,
    DurabilityCalls,
    UpdateCalls {}

/** Everything that the shell tells pages unasked. */
export interface ShellPushes
  extends AppPushes, WindowPushes, LocalRenderPushes, FilePushes, AnimatePushes, AgentPushes, UpdatePushes {}
