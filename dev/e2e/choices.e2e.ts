import { expect } from 'vitest';
import { test } from '../desktop/testing';

test.override({ settings: { welcomed: true } });

test('writes with the saved role while the roles cannot be read, and with a tone chosen outside the window', async ({
  murvo,
  service,
}) => {
  const { main } = murvo;
  const sent = async () => {
    await main.evaluate('U2.engine.result.sendTypedText("see you on friday")');
    return service.control.find('/v1/rewrite').at(-1)?.json;
  };
  await murvo.start();
  await murvo.signUp();
  const role = await main.evaluate('murvo.createRole("Doctor").then(({ body }) => body.roles[0].id)');
  await main.evaluate(`murvo.saveSettings({ defaultRole: ${JSON.stringify(role)} })`);
  await main.until('U2.engine.labels.choiceLabel("role") === "Doctor"');

  service.control.script({ method: 'GET', path: '/v1/roles', times: 0, status: 503 });
  await main.evaluate('void location.reload()');
  await main.until('window.U2?.engine.choices.isProvisional("role")');
  expect(await sent()).toMatchObject({ tone: 'none', role });

  await main.evaluate('murvo.saveSettings({ defaultTone: "formal" })');
  await main.until('U2.engine.choices.value("tone") === "formal"');
  expect(await sent()).toMatchObject({ tone: 'formal', role });
});
