/*
 * Describes the system functions that key input and title reading call, and binds them to typed
 * objects. Each interface has a table of C prototypes under the same names, and `bindFunctions`
 * receives that table with `frameworkOf`, which finds the library from a function's name. Binding
 * waits for a call of one of the two exported functions; importing the module does not start it.
 */
import { bindFunctions, type OpenLibrary, type Prototypes } from './native';

/** The address of one of the system's objects, to be given back with `CFRelease`. */
export type MacObject = bigint;

/** The calls that post keys and ask for their state, named as the system names them. */
export interface KeyEvents {
  /**
   * A result other than null belongs to the caller, who ends it with `CFRelease`.
   */
  CGEventCreateKeyboardEvent(source: null, key: number, down: boolean): MacObject | null;
  CGEventSetFlags(event: MacObject, flags: number): void;
  /**
   * `length` counts UTF-16 units, not characters or bytes: one emoji outside the basic plane
   * counts as 2.
   */
  CGEventKeyboardSetUnicodeString(event: MacObject, length: number, units: Uint16Array): void;
  CGEventPost(tap: number, event: MacObject): void;
  CGEventSourceKeyState(state: number, key: number): boolean;
  CFRelease(object: MacObject): void;
}

/** The calls that read a window's title. */
export interface Accessibility {
  AXIsProcessTrusted(): boolean;
  AXUIElementCreateApplication(pid: number): MacObject | null;
  /** 0 for success; the value goes into the list. */
  AXUIElementCopyAttributeValue(element: MacObject, name: MacObject, value: [MacObject | null]): number;
  CFGetTypeID(object: MacObject): number | bigint;
  CFStringGetTypeID(): number | bigint;
  /**
   * `size` is in bytes and includes the terminating zero; false means that the text did not fit or
   * could not be converted.
   */
  CFStringGetCString(text: MacObject, buffer: Uint8Array, size: number, encoding: number): boolean;
  CFStringCreateWithCString(allocator: null, text: string, encoding: number): MacObject | null;
  CFRelease(object: MacObject): void;
}

const KEY_EVENTS: Prototypes<KeyEvents> = {
  CGEventCreateKeyboardEvent: 'void *CGEventCreateKeyboardEvent(void *source, uint16_t key, bool down)',
  CGEventSetFlags: 'void CGEventSetFlags(void *event, uint64_t flags)',
  CGEventKeyboardSetUnicodeString:
    'void CGEventKeyboardSetUnicodeString(void *event, unsigned long length, const uint16_t *units)',
  CGEventPost: 'void CGEventPost(uint32_t tap, void *event)',
  CGEventSourceKeyState: 'bool CGEventSourceKeyState(uint32_t state, uint16_t key)',
  CFRelease: 'void CFRelease(void *object)',
};

/**
 * `_Out_` marks `value` as written by the callee, which is why the interface takes a list of one
 * element there. A signature and its interface method have to change together.
 */
const ACCESSIBILITY: Prototypes<Accessibility> = {
  AXIsProcessTrusted: 'bool AXIsProcessTrusted()',
  AXUIElementCreateApplication: 'void *AXUIElementCreateApplication(int pid)',
  AXUIElementCopyAttributeValue:
    'int AXUIElementCopyAttributeValue(void *element, void *attribute, _Out_ void **value)',
  CFGetTypeID: 'unsigned long CFGetTypeID(void *object)',
  CFStringGetTypeID: 'unsigned long CFStringGetTypeID()',
  CFStringGetCString: 'bool CFStringGetCString(void *text, void *buffer, long size, uint32_t encoding)',
  CFStringCreateWithCString: 'void *CFStringCreateWithCString(void *allocator, const char *text, uint32_t encoding)',
  CFRelease: 'void CFRelease(void *object)',
};

/**
 * Tests for `CF` and not just `C`, since `CGEventPost` has to come from ApplicationServices while
 * `CFRelease` comes from CoreFoundation.
 */
function frameworkOf(name: string): string {
  const framework = name.startsWith('CF') ? 'CoreFoundation' : 'ApplicationServices';
  return `/System/Library/Frameworks/${framework}.framework/${framework}`;
}

export const bindKeyEvents = (open?: OpenLibrary): KeyEvents => bindFunctions(KEY_EVENTS, frameworkOf, open);
export const bindAccessibility = (open?: OpenLibrary): Accessibility => bindFunctions(ACCESSIBILITY, frameworkOf, open);
