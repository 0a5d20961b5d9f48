import { bindFunctions, type OpenLibrary, type Prototypes } from './native';

type Handle = bigint;

/** Named as the system names them. Texts are UTF-16 and come back in the buffer; the answer is their length in units. */
export interface WindowsKeys {
  /** Answers how many records the system took. */
  SendInput(count: number, records: Uint8Array, recordSize: number): number;
  GetForegroundWindow(): Handle | null;
  GetClassNameW(window: Handle, buffer: Uint8Array, units: number): number;
  GetWindowThreadProcessId(window: Handle, pid: [number]): number;
}

export interface WindowsTitles {
  GetWindowTextW(window: Handle, buffer: Uint8Array, units: number): number;
}

export interface WindowsPrograms {
  OpenProcess(access: number, inherit: 0, pid: number): Handle | null;
  QueryFullProcessImageNameW(process: Handle, flags: 0, buffer: Uint8Array, units: [number]): number;
  CloseHandle(handle: Handle): number;
}

export interface WindowsLibrary {
  /** Each throws when one of its functions is missing. */
  keys(): WindowsKeys;
  titles(): WindowsTitles;
  programs(): WindowsPrograms;
}

const KEYS: Prototypes<WindowsKeys> = {
  SendInput: 'uint32_t __stdcall SendInput(uint32_t count, void *records, int record_size)',
  GetForegroundWindow: 'void *__stdcall GetForegroundWindow()',
  GetClassNameW: 'int __stdcall GetClassNameW(void *window, void *buffer, int units)',
  GetWindowThreadProcessId: 'uint32_t __stdcall GetWindowThreadProcessId(void *window, _Out_ uint32_t *pid)',
};
const TITLES: Prototypes<WindowsTitles> = {
  GetWindowTextW: 'int __stdcall GetWindowTextW(void *window, void *buffer, int units)',
};
const PROGRAMS: Prototypes<WindowsPrograms> = {
  OpenProcess: 'void *__stdcall OpenProcess(uint32_t access, int inherit, uint32_t pid)',
  QueryFullProcessImageNameW:
    'int __stdcall QueryFullProcessImageNameW(void *process, uint32_t flags, void *buffer, _Inout_ uint32_t *units)',
  CloseHandle: 'int __stdcall CloseHandle(void *handle)',
};

export const windowsLibrary = (open?: OpenLibrary): WindowsLibrary => ({
  keys: () => bindFunctions(KEYS, () => 'user32.dll', open),
  titles: () => bindFunctions(TITLES, () => 'user32.dll', open),
  programs: () => bindFunctions(PROGRAMS, () => 'kernel32.dll', open),
});
