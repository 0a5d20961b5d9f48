import type { StateSnapshot } from '../account';
import type { AgentCard, AgentSpeech } from '../agents';
import type {
  CallLine,
  CallMark,
  CallReply,
  CallSummary,
  CallsStatus,
  HeardLine,
  LineFix,
  LineTranslation,
} from '../calls';
import type { RecordingStart } from '../dictation';
import type { EnvironmentReport } from '../environment';
import type { EarStatus } from '../models';
import { push } from './define';

const whole = <Payload>(payload: Payload): [Payload] => [payload];
const nothing = (_payload: unknown): [] => [];

/** What the main process tells the main window, and what the callbacks get of it. */
export const mainPushes = {
  onState: push('state', whole<StateSnapshot>),
  onError: push('error', whole<{ message: string }>),
  onEnvironment: push('environment', whole<EnvironmentReport>),
  onGrantStatus: push('grant-status', whole<{ granted: boolean; needsRestart: boolean }>),
  onHotkeyCaptured: push('hotkey-captured', whole<string>),
  onUpdateAvailable: push('update-available', whole<{ version: string; canInstall: boolean }>),
  onOpenTab: push('open-tab', whole<{ tab: string }>),
  onWindowOnScreen: push('window-onscreen', (payload: unknown): [boolean] => [payload === true]),
  onMaximised: push('window-maximised', whole<boolean>),
  onFullScreen: push('window-fullscreen', whole<boolean>),
  onRecStart: push('rec-start', (payload: RecordingStart | null | undefined): [RecordingStart | null] => [
    payload ?? null,
  ]),
  onRecStop: push('rec-stop', nothing),
  onRecAbort: push('rec-abort', nothing),
  onRecRescue: push('rec-rescue', nothing),
  onPasteError: push('paste-error', whole<{ message: string }>),
  onRecovered: push('recovered', whole<{ count: number; text?: string }>),
  onAgentState: push('agent-state', (payload: AgentCard | null | undefined): [AgentCard | null] => [payload || null]),
  onAgentInsert: push('agent-insert', (payload: { text?: string } | undefined): [{ text?: string }] => [payload ?? {}]),
  onAgentSpeak: push('agent-speak', (payload: AgentSpeech | undefined): [AgentSpeech] => [payload ?? {}]),
  onAgentSpeakStop: push('agent-speak-stop', nothing),
  onLocalEar: push('local-ear', whole<EarStatus>),
  onCallsState: push('calls-state', whole<CallsStatus>),
  onCallsLine: push('calls-line', whole<HeardLine>),
  onCallsTrans: push('calls-trans', whole<LineTranslation>),
  onCallsFix: push('calls-fix', whole<LineFix>),
  onCallsMark: push('calls-mark', whole<{ id: CallLine['id']; ai: string; mark: CallMark[] }>),
  onCallsLevel: push('calls-level', whole<number>),
  onCallsReply: push('calls-reply', whole<CallReply>),
  onCallsSummary: push('calls-summary', whole<{ id: string; summary: CallSummary }>),
};
