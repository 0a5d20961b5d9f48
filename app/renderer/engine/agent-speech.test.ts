import { expect, it } from 'vitest';
import type { AgentSpeech } from '../../shared/agents';
import { wireAgentSpeech } from './agent-speech';

function newSpeech() {
  const heard: string[] = [];
  const bridge = { speak: (_item: AgentSpeech) => {}, stop: () => {} };
  let end = () => {};
  const play = (what: string, ended: () => void) => {
    heard.push(what);
    end = ended;
    return () => heard.push('silence');
  };
  wireAgentSpeech({
    api: {
      onAgentSpeak(heard) {
        bridge.speak = heard;
      },
      onAgentSpeakStop(heard) {
        bridge.stop = heard;
      },
      onAgentInsert: () => {},
      agentSpeakDone: (gen) => heard.push(`done ${gen}`),
    },
    showText: () => {},
    playFile: (address, ended) => play(address.replace(/\?.*/, ''), ended),
    sayText: (text, _language, ended) => {
      if (text === 'unspeakable') throw new Error('no voice');
      return play(text, ended);
    },
  });
  return { heard, bridge, end: () => end() };
}

it('reads the sentences in their order and tells when the last one is over', () => {
  const { heard, bridge, end } = newSpeech();
  bridge.speak({ file: '/voice/1.mp3', gen: 4 });
  bridge.speak({ text: 'and the rest', last: true, gen: 4 });
  end();
  end();
  expect(heard).toEqual(['murvo-file://sound/voice/1.mp3', 'and the rest', 'done 4']);
});

it('tells that an answer is over even when its end cannot be spoken', () => {
  const { heard, bridge } = newSpeech();
  bridge.speak({ text: 'unspeakable', last: true, gen: 5 });
  expect(heard).toEqual(['done 5']);
});

it('falls silent at once, and a new answer starts from its beginning', () => {
  const { heard, bridge, end } = newSpeech();
  bridge.speak({ text: 'one', gen: 1 });
  bridge.speak({ text: 'two', last: true, gen: 1 });
  const endOfOne = end;
  bridge.stop();
  endOfOne();
  bridge.speak({ text: 'three', gen: 2 });
  expect(heard).toEqual(['one', 'silence', 'three']);
});
