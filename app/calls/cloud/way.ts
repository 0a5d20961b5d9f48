/*
 * Builds the way calls reach the service: one client whose requests and sound streams go out in
 * the signed-in person's name over one shared connection pool. Settings and session are read anew
 * at each question, so turning the cloud off or signing out takes effect at once. Each call begun
 * here gets its own guarded way to send a piece, which checks before sending, and again after a
 * failure, that the call still belongs to whoever is signed in.
 */
import type { Dispatcher } from 'undici';
import { quietly } from '../../core/background';
import { reasonOf } from '../../core/errors';
import type { InTheirName } from '../../service/account-call';
import { createSoundStream } from '../../service/sound-stream';
import type { CallsCore } from '../session/core';
import type { CloudClient, CloudWay, VoicedTranslation } from '../session/parts';
import { createCloudCall } from './call';
import { createCloudClient } from './client';

export interface CloudWayPorts extends CallsCore {
  inTheirName: InTheirName;
  /** Keeps its connections between two pieces. */
  pool: Dispatcher;
  canHearHere(): boolean;
  dubSay: VoicedTranslation['dubSay'];
}

const STATE_MS = 8000;

/** Calls that the service hears. */
export function createCloudWay(ports: CloudWayPorts): CloudWay {
  const { settings, session, apiRequest, inTheirName, pool: dispatcher } = ports;
  const stream = createSoundStream({ pool: dispatcher, deviceIdentity: ports.deviceIdentity });
  const client = createCloudClient({
    // Token and pool come after the options, so no caller can replace them.
    request: (method, path, options) =>
      inTheirName((base, token) => apiRequest(base, method, path, { ...options, token, dispatcher })),
    stream: (path, wish) => inTheirName((base, token) => stream(base, token, path, wish)),
  });
  /** What the service has said last, and when. */
  let state = { at: 0, error: '' };

  const isSignedIn = () => session.token() !== null;
  const cloudWanted = () => settings.current().callsCloud && isSignedIn();

  async function refresh(): Promise<void> {
    try {
      await inTheirName((base, token) =>
        apiRequest(base, 'GET', '/v1/calls/cloud', { token, dispatcher, timeoutMs: STATE_MS }),
      );
      state = { at: Date.now(), error: '' };
    } catch (failure) {
      // The time of the last success stays, beside the new error.
      state = { ...state, error: reasonOf(failure) };
    }
    ports.pushState();
  }

  return {
    cloudWanted,
    cloudActive: cloudWanted,
    status: () => (settings.current().callsCloud ? { ...state, signedIn: isSignedIn() } : null),
    refresh() {
      if (isSignedIn()) quietly(refresh);
    },
    /** The first piece and the first voice often go at once. */
    warm() {
      const open = () =>
        apiRequest(settings.current().apiBaseUrl, 'GET', '/healthz', { dispatcher, timeoutMs: STATE_MS });
      quietly(open);
      // Sent without waiting for the first, so that two connections open; one after the other
      // could share a single one.
      quietly(open);
    },
    client: () => client,
    begin(run) {
      // A failure is passed on as it is only while the call is still its person's. If the account
      // changed during the request, the error below takes its place.
      const piece: CloudClient['piece'] = async (...asked) => {
        if (run().isTheirs()) {
          try {
            return await client.piece(...asked);
          } catch (failure) {
            // Otherwise it has signed them out.
            if (run().isTheirs()) throw failure;
          }
        }
        throw new Error('its person is not signed in');
      };
      /** Whoever was signed out in the middle of it may soon be back. */
      const cloudActive = () => settings.current().callsCloud && (!isSignedIn() || run().isTheirs());
      // With nobody signed in, the call still counts as a cloud call although its pieces are
      // refused; once somebody else signs in, it no longer does.
      return createCloudCall({ ...ports, cloudActive, client: { piece } }, run);
    },
  };
}
