import { createInTheirName } from '../../service/account-call';
import { connectionPool, followNetwork } from '../../service/api-request';
import type { CallsCore } from '../session/core';
import type { CallParts, VoicedTranslation } from '../session/parts';
import { createAssistant } from './assistant';
import { createCloudWay } from './way';

export interface CloudPorts extends CallsCore {
  canHearHere(): boolean;
  dubSay: VoicedTranslation['dubSay'];
}

/** Pieces come some seconds apart: each would open a connection of its own, and wait for it. */
const KEPT = { keepAliveTimeout: 60_000, keepAliveMaxTimeout: 600_000 };

/** All that the service does for calls. */
export function createCloud(ports: CloudPorts): Pick<CallParts, 'cloud' | 'assistant'> {
  const ways = { ...ports, pool: followNetwork(() => connectionPool(KEPT)), inTheirName: createInTheirName(ports) };
  const cloud = createCloudWay(ways);
  return { cloud, assistant: createAssistant({ ...ways, cloudWanted: cloud.cloudWanted }) };
}
